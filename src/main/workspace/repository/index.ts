export { GitFetchService } from './fetch-service.ts'
export { GitRepositoryService } from './repository-service.ts'
