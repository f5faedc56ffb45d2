import { reaction } from 'mobx'

import { navigation } from '../../core/navigation/index.ts'
import { whileVisible } from '../../core/resource/index.ts'
import { sshConnections } from '../../core/ssh-connections/index.ts'
import { getProjectStore } from '../../stores/app-state/index.ts'

/** Short enough for somebody who is waiting for a host to start. */
const RETRY_MS = 15_000

/**
 * Keeps trying to connect to the host of the project or task that is shown, while it is disconnected. Returns a
 * function that stops this.
 */
export function reachShownHost(): () => void {
  let stop: (() => void) | undefined
  const follow = (connectionId: string | undefined) => {
    stop?.()
    stop = connectionId === undefined ? undefined : whileVisible(() => keepReaching(connectionId))
  }
  const stopFollowing = reaction(findShownHost, follow, { fireImmediately: true })
  return () => {
    stopFollowing()
    stop?.()
  }
}

function findShownHost(): string | undefined {
  const project = getProjectStore(navigation.place.projectId ?? '')?.data
  return project?.type === 'ssh' ? (project.connectionId ?? undefined) : undefined
}

function keepReaching(connectionId: string): () => void {
  const reach = () => void sshConnections.reach(connectionId)
  reach()
  const timer = setInterval(reach, RETRY_MS)
  return () => clearInterval(timer)
}
