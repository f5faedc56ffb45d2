import { compareStructural, reaction } from 'mobx'

import { navigation } from '../../core/navigation/index.ts'
import { viewStateCache } from '../../core/view-state/index.ts'
import { getTaskView } from '../../stores/app-state/index.ts'
import type { SavedTaskView } from '../../stores/task-view/index.ts'
import { takeStoppingTab, type ShownTab } from './stopping-tab-record.ts'
import TabWorker from './stopping-tab.worker.ts?worker'

/** Long enough for a large document to be read and drawn. */
const TRIAL_MS = 30_000
const SIGN_MS = 1000

/** A tab that has stopped the window is not restored, since the window would stop again at each start. */
export async function leaveOutStoppingTab(): Promise<void> {
  const stopping = await takeStoppingTab()
  if (!stopping) return
  const key = `task:${stopping.taskId}`
  const saved = await viewStateCache.find<SavedTaskView>(key)
  const tabs = saved?.tabManager?.tabs?.filter(({ tabId }) => tabId !== stopping.tabId)
  if (tabs) viewStateCache.set(key, { ...saved, tabManager: { ...saved?.tabManager, tabs } })
}

/** Finds out which tab stops the window. Files can be a stranger's, and some keep the window busy for ever. */
export function watchShownTab(): void {
  let worker: Worker | undefined
  let timer: ReturnType<typeof setInterval> | undefined
  const watch = (tab: ShownTab | undefined) => {
    clearInterval(timer)
    if (!tab) {
      worker?.postMessage(undefined, [])
      return
    }
    const end = performance.now() + TRIAL_MS
    const giveSign = () => {
      const isOver = performance.now() > end
      if (isOver) clearInterval(timer)
      worker?.postMessage(isOver ? undefined : tab, [])
    }
    worker ??= new TabWorker()
    giveSign()
    timer = setInterval(giveSign, SIGN_MS)
  }
  reaction(findShownFile, watch, { fireImmediately: true, equals: compareStructural })
}

function findShownFile(): ShownTab | undefined {
  const place = navigation.shownTask
  const tab = place && getTaskView(place.projectId, place.taskId)?.tabManager.activeDescriptor
  return tab && tab.kind !== 'conversation' ? { taskId: place.taskId, tabId: tab.tabId } : undefined
}
