import type { ComponentType } from 'react'

import type { FileRendererKind, TaskSidebarTab } from '../../stores/task-view/index.ts'

interface TaskParts {
  /** The title bar. It is rendered in every state of the task, so it must check the state itself. */
  Titlebar: ComponentType
  /**
   * The main area below the tabs, with one part for each kind of tab. A part is mounted when it is first needed. After
   * that it stays mounted, but while another part is shown it is hidden and its effects are stopped.
   */
  main: Record<FileRendererKind, ComponentType>
  /** Shown below the main area while it is open. */
  TerminalDrawer: ComponentType
  /** The parts of the right sidebar. They stay mounted like those of the main area. */
  sidebar: Record<TaskSidebarTab, ComponentType>
}

/**
 * The parts of a task's screen. A `register.ts` beside each part's code adds it here before the window starts. All parts
 * except the title bar can call `useProvisionedTask`.
 */
export const taskParts = { main: {}, sidebar: {} } as TaskParts
