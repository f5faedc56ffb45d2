export { resolveBaseRefFromRemoteDefault, type RepositoryDetection } from './detection.ts'
export { GitService } from './git-service.ts'
export { createGitRunner, FETCH_LIMIT_MS, inBatches, splitNul, type GitRunner } from './runner.ts'
export { TooManyFilesChangedError } from './status.ts'
