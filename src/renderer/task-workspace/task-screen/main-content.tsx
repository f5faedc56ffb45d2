import { MessageSquare } from 'lucide-react'
import { observer } from 'mobx-react-lite'

import { Button, EmptyState, ShortcutHint } from '../../core/ui/index.ts'
import { useProvisionedTask, taskParts } from '../../parts/task-context/index.ts'
import type { FileRendererKind } from '../../stores/task-view/index.ts'
import { startNewConversation } from '../conversation-list/index.ts'
import { UnifiedMainTabBar } from '../tab-bar/index.ts'
import { KeepAlive } from './keep-alive.tsx'
import { OpenInBrowserBar } from './open-in-browser-bar.tsx'

/** The tab bar and the content of the active tab. */
export const MainContent = observer(() => {
  const { taskView } = useProvisionedTask()
  // Checks `tabOrder`, because a new conversation has a tab before it has loaded.
  if (taskView.tabManager.tabOrder.length === 0) return <NoTabs />
  return (
    <div className="flex h-full min-h-0 flex-col">
      <UnifiedMainTabBar />
      {taskView.activeRenderer === 'monaco' && <OpenInBrowserBar />}
      <div className="relative min-h-0 flex-1">
        {Object.entries(taskParts.main).map(([kind, Part]) => (
          <KeepAlive key={kind} isShown={taskView.activeRenderer === (kind as FileRendererKind)}>
            <div className="absolute inset-0">
              <Part />
            </div>
          </KeepAlive>
        ))}
      </div>
    </div>
  )
})

function NoTabs() {
  const { projectId, taskId } = useProvisionedTask()
  return (
    <EmptyState
      label={
        <>
          <MessageSquare aria-hidden className="mx-auto mb-3 size-6 text-foreground-passive" />
          No open tabs
        </>
      }
      description="Open a conversation from the sidebar"
      action={
        <Button variant="outline" size="sm" onClick={() => startNewConversation(projectId, taskId)}>
          New conversation
          <ShortcutHint settingsKey="newConversation" />
        </Button>
      }
    />
  )
}
