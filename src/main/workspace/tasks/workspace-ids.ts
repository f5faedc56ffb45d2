/** All live tasks of a project on the same branch share a workspace. So do all tasks without a branch. */
function workspaceId(machine: 'local' | 'ssh', projectId: string, taskBranch: string | undefined): string {
  return `${machine}:${projectId}:${taskBranch === undefined ? 'root' : `branch:${taskBranch}`}`
}

export function localWorkspaceId(projectId: string, taskBranch: string | undefined): string {
  return workspaceId('local', projectId, taskBranch)
}

export function sshWorkspaceId(projectId: string, taskBranch: string | undefined): string {
  return workspaceId('ssh', projectId, taskBranch)
}

/** `remoteId` is the id that the provision command gave to the machine. */
export function remoteTaskWorkspaceId(remoteId: string): string {
  return `remote:${remoteId}`
}
