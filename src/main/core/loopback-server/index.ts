export { keepConnection } from '../../../shell/index.ts'
export { LoopbackServer } from './loopback-server.ts'
