export { taskController } from './controller.ts'
export { setPullRequestLookup } from './pull-request-lookup.ts'
export { terminalsController } from './terminals-controller.ts'
