export { createGitRunner, FETCH_LIMIT_MS, splitNul, type GitRunner } from './runner.ts'
