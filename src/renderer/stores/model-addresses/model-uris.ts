import { gitRefToString, type GitRef } from '#shared/git.ts'

/** The part of a URI that identifies the working copy. */
export function workspaceModelRoot(workspaceId: string): string {
  return `workspace:${workspaceId}`
}

/**
 * The URI of the edited text. It also identifies the file itself, for example in tabs. "\" stays as it is, since it is
 * part of a name: otherwise a file "lib\run.sh" would be taken for "run.sh" in "lib".
 */
export function buildMonacoModelPath(root: string, filePath: string): string {
  const path = `/${root}/${filePath}`.replaceAll(/\/{2,}/g, '/')
  return `file://${path.split('/').map(encodeURIComponent).join('/')}`
}

/** Like `buildMonacoModelPath`, but for a file of a working copy. */
export function bufferUriOf({ workspaceId, filePath }: { workspaceId: string; filePath: string }): string {
  return buildMonacoModelPath(workspaceModelRoot(workspaceId), filePath)
}

/** The URI of the text on disk. */
export function toDiskUri(bufferUri: string): string {
  return bufferUri.replace(/^file:\/\//, 'disk://')
}

/** The URI of the file's text in git at a ref. */
export function toGitUri(bufferUri: string, ref: GitRef): string {
  return bufferUri.replace(/^file:\/\//, `git:///${encodeURIComponent(gitRefToString(ref))}`)
}
