import { dependencies } from '../dependencies/index.ts'
import { SshConnectionStore } from './ssh-connection-store.ts'

export { onHostConnected } from './host-connected.ts'
export type { SshConnectionState } from './ssh-connection-store.ts'
/** Detects the agents of a host as soon as it is connected. */
export const sshConnections = new SshConnectionStore(id => void dependencies.getRemote(id).load())
