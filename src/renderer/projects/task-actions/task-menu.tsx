/*
 * Translates the state of a task into the entries of its context menu and connects them with the
 * task actions. What a task can't do is passed as `undefined`: renaming and archiving need a
 * registered task, reconnecting a live one that has a connection state. As an observer, the menu
 * follows changes of the store values that it reads.
 */
import { observer } from 'mobx-react-lite'
import type { ReactElement } from 'react'

import { showModal } from '../../core/modal-host/index.ts'
import { rpc } from '../../core/rpc/index.ts'
import { asProvisioned, registeredTaskData, type TaskStore } from '../../stores/tasks/index.ts'
import { TaskContextMenu } from '../task-marks/index.ts'
import { askToArchiveTasks, askToDeleteTask, restoreTask, setTaskPinned } from './task-actions.ts'

interface TaskMenuProps {
  projectId: string
  task: TaskStore
  /** The row to which the menu belongs. */
  children: ReactElement
}

/** The context menu on a task's row. */
export const TaskMenu = observer(({ projectId, task, children }: TaskMenuProps) => {
  const { id: taskId, name, isPinned } = task.data
  // Undefined for a task that isn't registered, which also rules out pinning and asking the main
  // process for the path.
  const registered = registeredTaskData(task)
  const live = asProvisioned(task)
  // Both checks are needed: a task that isn't live has no workspace to ask, and a live one may
  // have `null` as its connection state. The first also tells TypeScript that `live` is defined in
  // `onReconnect`.
  const isOnHost = live !== undefined && live.workspace.connectionState !== null
  return (
    <TaskContextMenu
      taskId={taskId}
      isPinned={isPinned}
      canPin={registered !== undefined}
      isArchived={Boolean(registered?.archivedAt)}
      branchName={live?.workspace.git.branchName ?? registered?.checkedOutBranch}
      worktreePath={live?.path ?? (registered && (() => rpc.tasks.getTaskPath(taskId)))}
      onPin={() => setTaskPinned(projectId, taskId, true)}
      onUnpin={() => setTaskPinned(projectId, taskId, false)}
      onRename={registered && (() => showModal('renameTaskModal', { projectId, taskId, currentName: name }))}
      onArchive={registered && (() => void askToArchiveTasks(projectId, [taskId]))}
      onRestore={() => restoreTask(projectId, taskId)}
      onReconnect={isOnHost ? () => void live.workspace.reconnect() : undefined}
      onDelete={() => askToDeleteTask(projectId, taskId)}
    >
      {children}
    </TaskContextMenu>
  )
})
