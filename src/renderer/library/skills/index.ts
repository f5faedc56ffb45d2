export { SkillsView } from './skills-view.tsx'
