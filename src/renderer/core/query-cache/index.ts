export { wireQueryInvalidation } from './cached-queries.ts'
export { wireModelRegistryInvalidation } from './editor-models.ts'
export { queryClient } from './query-client.ts'
