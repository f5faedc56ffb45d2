export { KV } from './kv.ts'
