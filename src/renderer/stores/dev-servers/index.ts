export { DevServerStore } from './dev-server-store.ts'
