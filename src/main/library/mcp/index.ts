export { mcpController } from './controller.ts'
export { writeProjectMcp } from './project-file.ts'
