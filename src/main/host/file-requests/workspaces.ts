import type { IFileSystem } from '../fs/index.ts'

/** What this capability needs to know about open tasks. */
export interface WorkspaceLookup {
  resolveWorkspace(projectId: string, workspaceId: string): { path: string; fs: IFileSystem } | null
  /** The project's live tasks, in the order in which they came to life. */
  getActiveTaskIds(projectId: string): string[]
  getWorkspaceId(taskId: string): string | undefined
}

let lookup: WorkspaceLookup = {
  resolveWorkspace: () => null,
  getActiveTaskIds: () => [],
  getWorkspaceId: () => undefined,
}

/** Called once by the owner of the tasks. Until then no workspace counts as open. */
export function setWorkspaceLookup(workspaces: WorkspaceLookup): void {
  lookup = workspaces
}

export const workspaces = (): WorkspaceLookup => lookup
