import { gitRefToString, type GitRef } from '#shared/git.ts'

/** Names a working copy within the addresses of its files. */
export function workspaceModelRoot(workspaceId: string): string {
  return `workspace:${workspaceId}`
}

/** The address of the text that is edited. It also stands for the file itself, as with its tab. */
export function buildMonacoModelPath(root: string, filePath: string): string {
  const path = `/${root}/${filePath}`.replaceAll('\\', '/').replaceAll(/\/{2,}/g, '/')
  return `file://${path.split('/').map(encodeURIComponent).join('/')}`
}

/** The same for a file of a working copy. */
export function bufferUriOf({ workspaceId, filePath }: { workspaceId: string; filePath: string }): string {
  return buildMonacoModelPath(workspaceModelRoot(workspaceId), filePath)
}

/** The address of the text as it is on the disk. */
export function toDiskUri(bufferUri: string): string {
  return bufferUri.replace(/^file:\/\//, 'disk://')
}

/** The address of the text as git has it there. */
export function toGitUri(bufferUri: string, ref: GitRef): string {
  return bufferUri.replace(/^file:\/\//, `git:///${encodeURIComponent(gitRefToString(ref))}`)
}
