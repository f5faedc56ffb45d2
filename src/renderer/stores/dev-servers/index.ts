export { DevServerStore, followDevServers, recallDevServers } from './dev-server-store.ts'
