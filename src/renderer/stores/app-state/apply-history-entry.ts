import { navigation, type HistoryEntry } from '../../core/navigation/index.ts'
import { getTaskView } from './accessors.ts'

/** Shows the place of a history entry. Passed to `back` and `forward` of the history. */
export function applyHistoryEntry(entry: HistoryEntry): void {
  if (entry.kind === 'view') {
    // A view that was opened without parameters keeps its last ones.
    const isTold = Object.keys(entry.params).length > 0
    navigation.navigate(entry.viewId, isTold ? entry.params : undefined)
    return
  }
  const { projectId, taskId, tabId } = entry
  navigation.navigate('task', { projectId, taskId })
  // The tab may have been closed in the meantime.
  const taskView = getTaskView(projectId, taskId)
  const tab = taskView?.tabManager.resolvedTabs.find(each => each.tabId === tabId)
  if (!taskView || !tab || tab.isActive) return
  taskView.tabManager.setActiveTab(tabId)
  taskView.visit('main')
}
