import { workspaceHeldBackChannel } from '#shared/events.ts'

import { events } from '../../core/events/index.ts'
import { createTurns } from '../../core/turns/index.ts'
import { gitWatcherRegistry } from '../git-watcher/index.ts'
import { findTask, noteCheckout, taskManager } from '../tasks/index.ts'
import { isHeldBack, noteVisitor, resolveWorkspace, type TaskWorkspace } from '../workspaces/index.ts'

const inTurn = createTurns()

/** Keeps in each task's row which branch is checked out in its folder, while the task is live. */
export function followCheckouts(): void {
  taskManager.hooks.on('task:provisioned', ({ projectId, workspaceId, taskId }) =>
    noteBranch(projectId, workspaceId, taskId),
  )
  gitWatcherRegistry.on('workspace:changed', ({ projectId, workspaceId, kind }) =>
    kind === 'head' ? noteBranch(projectId, workspaceId) : undefined,
  )
}

/** In turn, since an earlier reading could otherwise end last. `newTaskId` is a task that is just becoming live. */
function noteBranch(projectId: string, workspaceId: string, newTaskId?: string): Promise<void> {
  return inTurn(workspaceId, async () => {
    const workspace = resolveWorkspace(workspaceId)
    const checkedOutBranch = await workspace?.git.getCurrentBranch()
    // During a rebase there is none, and the task still belongs to the one before.
    if (!workspace || !checkedOutBranch) return
    const isThere = (taskId: string) => taskManager.getWorkspaceId(taskId) === workspaceId
    const taskIds = new Set(taskManager.getActiveTaskIds(projectId).filter(isThere))
    if (newTaskId !== undefined) taskIds.add(newTaskId)
    for (const taskId of taskIds) noteCheckout(taskId, checkedOutBranch)
    const owners = [...taskIds].map(findTask).filter(task => task?.taskBranch === checkedOutBranch)
    // The task of a stranger's branch can have joined one of the person's own in this folder.
    const isOwn = owners.some(task => !task?.isStrangers || workspace.isForStrangers)
    await holdBackVisitor(workspace, isOwn ? undefined : checkedOutBranch)
  })
}

/** Holds the folder back while an agent or the person has checked out a stranger's branch there. */
async function holdBackVisitor(workspace: TaskWorkspace, branch: string | undefined): Promise<void> {
  const before = isHeldBack(workspace)
  await noteVisitor(workspace, branch)
  const now = isHeldBack(workspace)
  if (now !== before) events.emit(workspaceHeldBackChannel, { workspaceId: workspace.id, isHeldBack: now })
}
