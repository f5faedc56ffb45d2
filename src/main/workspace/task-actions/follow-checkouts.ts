import { createTurns } from '../../core/turns/index.ts'
import { gitWatcherRegistry } from '../git-watcher/index.ts'
import { noteCheckout, taskManager } from '../tasks/index.ts'
import { resolveWorkspace } from '../workspaces/index.ts'

const inTurn = createTurns()

/** Keeps in each task's row which branch is checked out in its folder, while the task is live. */
export function followCheckouts(): void {
  taskManager.hooks.on('task:provisioned', ({ taskId, workspaceId }) => noteBranch(workspaceId, () => [taskId]))
  gitWatcherRegistry.on('workspace:changed', ({ projectId, workspaceId, kind }) => {
    const isThere = (taskId: string) => taskManager.getWorkspaceId(taskId) === workspaceId
    return kind === 'head'
      ? noteBranch(workspaceId, () => taskManager.getActiveTaskIds(projectId).filter(isThere))
      : undefined
  })
}

/** In turn, since an earlier reading could otherwise end last. */
function noteBranch(workspaceId: string, getTaskIds: () => string[]): Promise<void> {
  return inTurn(workspaceId, async () => {
    const checkedOutBranch = await resolveWorkspace(workspaceId)?.git.getCurrentBranch()
    // During a rebase there is none, and the task still belongs to the one before.
    if (!checkedOutBranch) return
    for (const taskId of getTaskIds()) noteCheckout(taskId, checkedOutBranch)
  })
}
