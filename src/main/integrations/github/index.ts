export type { GitHubClient } from './client.ts'
export { getGitHubClient, githubConnectionService } from './connection-service.ts'
export { githubController } from './controller.ts'
