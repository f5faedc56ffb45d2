export { gitController } from './git-controller.ts'
export { repositoryController } from './repository-controller.ts'
