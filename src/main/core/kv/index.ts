export { clearValuesOfImportedData, KV } from './kv.ts'
