import type { ComponentType } from 'react'

import type { FileRendererKind, TaskSidebarTab } from '../../stores/task-view/index.ts'

interface TaskParts {
  /** Says which task this is. Drawn whatever state the task is in, so it has to look for itself. */
  Titlebar?: ComponentType
  /**
   * The main area below the tabs, one for each kind of active tab. A part is first drawn when it is first wanted. Then
   * it stays in the page; while another one is shown it is hidden, and its effects and references are taken back.
   */
  main: { [K in FileRendererKind]?: ComponentType }
  /** Below the main area, as long as it is open. */
  TerminalDrawer?: ComponentType
  /** The right sidebar, which keeps its parts as the main area does. */
  sidebar: { [K in TaskSidebarTab]?: ComponentType }
}

/**
 * What a task's screen is made of. Each part is put here by a `register.ts` beside its own code, and what is absent is
 * not offered. All but the title bar can read the live task by `useProvisionedTask`.
 */
export const taskParts: TaskParts = { main: {}, sidebar: {} }
