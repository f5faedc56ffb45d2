import { runInAction } from 'mobx'

import { dataOf, rpc } from '../../core/rpc/index.ts'
import { toastFailure } from '../../core/toast/index.ts'
import { getProjectStore } from '../../stores/app-state/index.ts'

interface MetaChange {
  name?: string
  description?: string | null
  logo?: string
}

/** Saves a change and updates the sidebar and the title bar. Shows an error and returns false if it fails. */
export async function saveMeta(projectId: string, change: MetaChange): Promise<boolean> {
  try {
    dataOf(await rpc.projects.updateProjectMeta(projectId, change))
  } catch (error) {
    toastFailure('Failed to save the project', error)
    return false
  }
  runInAction(() => getProjectStore(projectId)?.changeMeta(change))
  return true
}
