export { githubConnection } from './github-connection.ts'
