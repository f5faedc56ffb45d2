import { dependencies } from '../dependencies/index.ts'
import { SshConnectionStore } from './ssh-connection-store.ts'

export { onHostConnected } from './host-connected.ts'
export type { SshConnectionState, SshConnectionStore } from './ssh-connection-store.ts'
/** A host that can be reached is looked at for its agents. */
export const sshConnections = new SshConnectionStore(id => void dependencies.getRemote(id).load())
