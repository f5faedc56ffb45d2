export { RepositoryStore } from './repository-store.ts'
