export { githubIssueProvider } from './github-issues.ts'
