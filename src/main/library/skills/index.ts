export { skillsController } from './controller.ts'
export { writeProjectSkills } from './project-skills.ts'
export { moveFormerLinks } from './skill-links.ts'
