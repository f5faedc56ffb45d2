import { reaction } from 'mobx'

import { getProjectStore } from '../app-state/index.ts'
import { navigation } from '../navigation/index.ts'
import { whileVisible } from '../resource/index.ts'
import { sshConnections } from '../ssh-connections/index.ts'

/** Soon enough for somebody who waits until a host has started. */
const RETRY_MS = 15_000

/**
 * Tries to reach the host of the project or task that the person looks at, for as long as it is away. Once it is back,
 * everything goes on by itself. Returns a function that ends this.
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
  const { currentViewId: view, viewParamsStore } = navigation
  const { projectId = '' } = (view === 'task' || view === 'project' ? viewParamsStore[view] : undefined) ?? {}
  const project = getProjectStore(projectId)?.data
  return project?.type === 'ssh' ? (project.connectionId ?? undefined) : undefined
}

function keepReaching(connectionId: string): () => void {
  const reach = () => void sshConnections.reach(connectionId)
  reach()
  const timer = setInterval(reach, RETRY_MS)
  return () => clearInterval(timer)
}
