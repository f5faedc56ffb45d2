import {
  fsWatchEventChannel,
  gitRefChangedChannel,
  gitWorkspaceChangedChannel,
  type GitRefChange,
  type WatchEvent,
} from '#shared/events.ts'
import { isInsideGitFolder, type GitRef } from '#shared/git.ts'

import { events } from '../rpc/index.ts'
import { onHostConnected } from '../ssh-connections/index.ts'

/** The editors' models of files, as they are on disk and in git. Each model has a URI. */
export interface ModelRegistry {
  /** Without a path, all files of the workspace are meant. */
  findDiskUris(filter: { workspaceId: string; filePath?: string }): string[]
  /** Fields that are missing match everything. */
  findGitUris(filter: { workspaceId?: string; projectId?: string; refKind?: GitRef['kind']; ref?: GitRef }): string[]
  /** Models whose text could not be read. */
  findFailedUris(): string[]
  /** Reads a model's file again. Never changes what the person has typed. */
  invalidateModel(uri: string): unknown
}

function diskUrisForFsWatchEvent(registry: ModelRegistry, workspaceId: string, event: WatchEvent): string[] {
  const { type, entryType, path, oldPath } = event
  if (type === 'missed') return registry.findDiskUris({ workspaceId })
  const isMove = type === 'rename' && oldPath !== undefined
  const paths = isMove ? [path, oldPath] : [path]
  if ([path, oldPath ?? ''].some(isInsideGitFolder) || !(isMove || (entryType === 'file' && type !== 'rename')))
    return []
  return paths.flatMap(filePath => registry.findDiskUris({ workspaceId, filePath }))
}

function gitUrisForRefChange(registry: ModelRegistry, { projectId, kind, changedRefs }: GitRefChange): string[] {
  if (kind === 'config') return []
  const branches = changedRefs
    ? changedRefs.flatMap(ref => registry.findGitUris({ projectId, ref }))
    : registry.findGitUris({ projectId, refKind: 'branch' })
  // A commit moves the branch but does not change the HEAD file, so "local-refs" is the only event for it.
  return kind === 'local-refs' ? [...branches, ...registry.findGitUris({ projectId, refKind: 'head' })] : branches
}

/** Reloads the editors' models when their files or their versions in git change. Returns a function that stops this. */
export function wireModelRegistryInvalidation(registry: ModelRegistry): () => void {
  const readAgain = (uris: string[]) => {
    for (const uri of new Set(uris)) void registry.invalidateModel(uri)
  }
  const stops = [
    events.on(fsWatchEventChannel, ({ workspaceId, events: changes }) =>
      readAgain(changes.flatMap(change => diskUrisForFsWatchEvent(registry, workspaceId, change))),
    ),
    events.on(gitWorkspaceChangedChannel, ({ workspaceId, kind }) =>
      readAgain(registry.findGitUris({ workspaceId, refKind: kind === 'index' ? 'staged' : 'head' })),
    ),
    events.on(gitRefChangedChannel, change => readAgain(gitUrisForRefChange(registry, change))),
    onHostConnected(() => readAgain(registry.findFailedUris())),
  ]
  return () => {
    for (const stop of stops) stop()
  }
}
