import { sshConnectionEventChannel } from '#shared/events.ts'

import { events } from '../rpc/index.ts'

/** Calls the listener each time an SSH host is connected or reconnected, so that failed reads can be retried. */
export function onHostConnected(listener: () => void): () => void {
  return events.on(sshConnectionEventChannel, ({ type }) => {
    if (type === 'connected' || type === 'reconnected') listener()
  })
}
