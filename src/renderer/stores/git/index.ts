export { gitErrorMessage } from './git-error.ts'
export { GitStore } from './git-store.ts'
