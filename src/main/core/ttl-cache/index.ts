export { TTLCache } from './ttl-cache.ts'
