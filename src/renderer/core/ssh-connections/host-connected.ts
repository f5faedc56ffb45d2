import { sshConnectionEventChannel } from '#shared/events.ts'

import { events } from '../rpc/index.ts'

/** Calls each time an SSH host can be reached, also again: what could not be read there can be read now. */
export function onHostConnected(listener: () => void): () => void {
  return events.on(sshConnectionEventChannel, ({ type }) => {
    if (type === 'connected' || type === 'reconnected') listener()
  })
}
