export { wireQueryInvalidation } from './cached-queries.ts'
export { wireModelRegistryInvalidation, type ModelRegistry } from './editor-models.ts'
export { queryClient } from './query-client.ts'
