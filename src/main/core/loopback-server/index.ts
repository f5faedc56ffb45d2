export { keepConnection } from '../../../shell/index.ts'
export { LoopbackServer } from './loopback-server.ts'
export { isFromOtherUser } from './other-users.ts'
