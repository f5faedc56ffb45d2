import { observer } from 'mobx-react-lite'

import { ResizablePanel, ResizablePanelGroup } from '../../core/ui/index.ts'
import { PanelDivider } from '../../parts/layout/index.ts'
import { useProvisionedTask, taskParts } from '../../parts/task-context/index.ts'
import { getRegisteredTaskData } from '../../stores/app-state/index.ts'
import { KeepAlive } from './keep-alive.tsx'
import { MainContent } from './main-content.tsx'
import { StrangersNotice } from './strangers-notice.tsx'
import { TaskSidebar } from './task-sidebar.tsx'
import { useClosablePanel } from './use-closable-panel.ts'

/** The screen of a live task: the main area with its tabs, the terminal drawer below it, and the right sidebar. */
export const ReadyTaskMainPanel = observer(() => {
  const { projectId, taskId, taskView } = useProvisionedTask()
  const { Titlebar } = taskParts
  const sidebar = useClosablePanel({
    sizeKey: 'tolvan:task-sidebar-width',
    isOpen: !taskView.isSidebarCollapsed,
    onChange: isOpen => taskView.setSidebarCollapsed(!isOpen),
    defaultSize: '25%',
    minSize: '280px',
    tooSmall: '(width < 1000px)',
    withoutRoom: taskView.panelsWithoutRoom,
  })
  return (
    <ResizablePanelGroup id="task-sidebar-layout" orientation="horizontal">
      <ResizablePanel id="task-main-area">
        <div className="flex h-full flex-col">
          <h1 className="sr-only">{getRegisteredTaskData(projectId, taskId)?.name}</h1>
          <Titlebar />
          <StrangersNotice />
          <TaskMainColumn />
        </div>
      </ResizablePanel>
      <PanelDivider
        aria-label="Resize the right sidebar"
        className={taskView.isSidebarCollapsed ? 'bg-transparent' : undefined}
      />
      <ResizablePanel id="task-sidebar" maxSize="100%" collapsedSize="0px" {...sidebar}>
        <TaskSidebar />
      </ResizablePanel>
    </ResizablePanelGroup>
  )
})

const TaskMainColumn = observer(() => {
  const { taskView } = useProvisionedTask()
  const { TerminalDrawer } = taskParts
  const drawer = useClosablePanel({
    sizeKey: 'tolvan:terminal-drawer-height',
    isOpen: taskView.isTerminalDrawerOpen,
    onChange: taskView.setTerminalDrawerOpen,
    defaultSize: '25%',
    minSize: '15%',
    tooSmall: '(height < 640px)',
    withoutRoom: taskView.panelsWithoutRoom,
  })
  return (
    <ResizablePanelGroup id="task-main-vertical" orientation="vertical" className="min-h-0 flex-1">
      <ResizablePanel id="task-main-content" minSize="30%">
        <MainContent />
      </ResizablePanel>
      <PanelDivider
        aria-label="Resize the terminal drawer"
        disabled={!taskView.isTerminalDrawerOpen}
        className={taskView.isTerminalDrawerOpen ? undefined : 'invisible -mt-px'}
      />
      <ResizablePanel id="task-terminal-drawer" collapsedSize="0%" {...drawer}>
        {/* The hidden drawer keeps the size of its terminals. Otherwise their programs would be resized to a single
            row. */}
        <KeepAlive isShown={taskView.isTerminalDrawerOpen}>
          <TerminalDrawer />
        </KeepAlive>
      </ResizablePanel>
    </ResizablePanelGroup>
  )
})
