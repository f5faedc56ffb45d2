import { compareStructural, reaction } from 'mobx'

import { navigation } from '../../core/navigation/index.ts'
import { whileVisible } from '../../core/resource/index.ts'
import { sshConnections } from '../../core/ssh-connections/index.ts'
import { appState, getProjectStore } from '../../stores/app-state/index.ts'

/** Short enough for somebody who is waiting for a host to start. */
const RETRY_MS = 15_000

/**
 * Keeps trying to connect to the hosts that the person uses, while they are disconnected. Returns a function that stops
 * this.
 */
export function reachHosts(): () => void {
  let stops: (() => void)[] = []
  const stop = () => stops.forEach(each => each())
  const follow = (connectionIds: string[]) => {
    stop()
    stops = connectionIds.map(id => whileVisible(() => keepReaching(id)))
  }
  const stopFollowing = reaction(findHosts, follow, { fireImmediately: true, equals: compareStructural })
  return () => {
    stopFollowing()
    stop()
  }
}

/** The host of the project or task that is shown, and those with live tasks, where agents may wait for an answer. */
function findHosts(): string[] {
  const shown = getProjectStore(navigation.place.projectId ?? '')
  const inUse = [...appState.projects.projects.values()].filter(({ mountedProject }) =>
    [...(mountedProject?.taskManager.tasks.values() ?? [])].some(task => task.provisionedTask),
  )
  const hosts = [shown, ...inUse].flatMap(project =>
    project?.data?.type === 'ssh' && project.data.connectionId ? [project.data.connectionId] : [],
  )
  return [...new Set(hosts)]
}

function keepReaching(connectionId: string): () => void {
  const reach = () => void sshConnections.reach(connectionId)
  reach()
  const timer = setInterval(reach, RETRY_MS)
  return () => clearInterval(timer)
}
