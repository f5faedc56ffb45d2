export { isColleaguesRequest } from './colleagues.ts'
export { pullRequestController } from './controller.ts'
export { prQueryService } from './query-service.ts'
export { prSyncScheduler } from './sync-scheduler.ts'
