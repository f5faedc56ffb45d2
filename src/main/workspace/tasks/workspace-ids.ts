/** The live tasks of a project on one branch share a workspace, and so do all that have no branch. */
function workspaceId(machine: 'local' | 'ssh', projectId: string, taskBranch: string | undefined): string {
  return `${machine}:${projectId}:${taskBranch === undefined ? 'root' : `branch:${taskBranch}`}`
}

export function localWorkspaceId(projectId: string, taskBranch: string | undefined): string {
  return workspaceId('local', projectId, taskBranch)
}

export function sshWorkspaceId(projectId: string, taskBranch: string | undefined): string {
  return workspaceId('ssh', projectId, taskBranch)
}

/** `remoteId` is what the provision command calls its machine. */
export function remoteTaskWorkspaceId(remoteId: string): string {
  return `remote:${remoteId}`
}
