import { when } from 'mobx'
import { useEffect } from 'react'

import {
  appRedoChannel,
  appUndoChannel,
  menuCheckForUpdatesChannel,
  menuCloseTabChannel,
  menuOpenSettingsChannel,
  menuRedoChannel,
  menuUndoChannel,
  notificationFocusTaskChannel,
} from '#shared/events.ts'

import { commandRegistry } from '../../core/commands/index.ts'
import { isAskedFor } from '../../core/focus/index.ts'
import { navigation } from '../../core/navigation/index.ts'
import { events } from '../../core/rpc/index.ts'
import { getTaskView } from '../../stores/app-state/index.ts'
import { updateStore } from '../../stores/updates/index.ts'
import { firstScreen } from '../onboarding/index.ts'

/** If setting up a task takes longer than this, its conversation is not shown any more. */
const TAB_PATIENCE_MS = 10_000

/** Shows a conversation as soon as its task is live, in a new tab if the person has closed its tab. */
async function showConversation(
  { projectId, taskId }: { projectId: string; taskId: string },
  conversationId: string,
  signal: AbortSignal,
): Promise<void> {
  const findView = () => {
    const taskView = getTaskView(projectId, taskId)
    return taskView?.tabManager.conversations.conversations.has(conversationId) ? taskView : undefined
  }
  await when(() => findView() !== undefined, { timeout: TAB_PATIENCE_MS, signal })
  const taskView = findView()
  taskView?.tabManager.openConversation(conversationId)
  // The person may have gone on elsewhere while the task was being set up.
  if (isAskedFor('task')) taskView?.visit('main')
}

/** Shows the settings' tab with the version, which says how the check goes. */
function checkForUpdates(): void {
  firstScreen.openWorkspace()
  updateStore.show()
  void updateStore.check()
}

function openSettings(): void {
  firstScreen.openWorkspace()
  if (navigation.currentViewId !== 'settings') navigation.navigate('settings')
}

/** Handles events of the application menu and of system notifications. */
export function AppMenuEvents() {
  useEffect(() => {
    const gone = new AbortController()
    const stops = [
      events.on(menuOpenSettingsChannel, openSettings),
      events.on(menuCheckForUpdatesChannel, checkForUpdates),
      events.on(menuUndoChannel, () => events.emit(appUndoChannel)),
      events.on(menuRedoChannel, () => events.emit(appRedoChannel)),
      events.on(menuCloseTabChannel, () => void commandRegistry.dispatch('tabClose')),
      events.on(notificationFocusTaskChannel, ({ conversationId, ...task }) => {
        navigation.navigate('task', task)
        if (conversationId) showConversation(task, conversationId, gone.signal).catch(() => {})
      }),
    ]
    return () => {
      gone.abort()
      for (const stop of stops) stop()
    }
  }, [])
  return null
}
