export { bootstrap } from './bootstrap.tsx'
