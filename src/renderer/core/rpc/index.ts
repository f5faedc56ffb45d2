export { events, rpc } from './client.ts'
