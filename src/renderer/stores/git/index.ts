export { GitStore } from './git-store.ts'
