export { LoopbackServer } from './loopback-server.ts'
