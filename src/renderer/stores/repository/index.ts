export type { DefaultBranchPreference } from './default-branch.ts'
export { RepositoryStore } from './repository-store.ts'
