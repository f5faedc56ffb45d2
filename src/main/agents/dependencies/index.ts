export { createDependenciesController } from './controller.ts'
export { DependencyManagers } from './managers.ts'
