import { SshFileSystem } from '../../host/fs/index.ts'
import type { SshClientProxy } from '../../host/ssh/index.ts'
import { openMachine, type TaskWorkspace } from '../workspaces/index.ts'
import { findWorkOnMachine, SshWorktreeHost } from '../worktrees/index.ts'
import { hasOwnMachine } from './machines.ts'

/** Names some work on a task's own machine that is nowhere else. Throws when that can't be found out. */
export function lookForWork(proxy: SshClientProxy, connectionId: string, path: string): Promise<string | undefined> {
  const ctx = openMachine({ kind: 'ssh', proxy, connectionId })
  return findWorkOnMachine(ctx, new SshWorktreeHost(new SshFileSystem(proxy, '/'), ctx, connectionId), path)
}

/** Names the work that would be lost if a task and its own machine were deleted. Only a live task has a workspace. */
export async function findWorkOnOwnMachine(taskId: string, live?: TaskWorkspace): Promise<string | undefined> {
  if (!hasOwnMachine(taskId)) return undefined
  // A machine without work is ended when its task is closed, so this one has some.
  if (live?.type.kind !== 'ssh') return 'what is on its machine'
  return lookForWork(live.type.proxy, live.type.connectionId, live.path)
}
