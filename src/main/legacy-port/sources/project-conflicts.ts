import type { ImportRequest, ProjectConflict, ProjectInfo } from '#shared/legacy-port.ts'

/**
 * The older projects that exist in the other list too: in the same folder on the same machine or, for those on this
 * computer, with the same git remote.
 */
export function findProjectConflicts(
  legacy: readonly ProjectInfo[],
  current: readonly ProjectInfo[],
): ProjectConflict[] {
  const byIdentity = new Map(current.map(project => [project.identityKey, project]))
  const byRemote = new Map<string, ProjectInfo>()
  for (const project of current.filter(({ kind }) => kind === 'local')) {
    for (const key of project.gitRemoteKeys) if (!byRemote.has(key)) byRemote.set(key, project)
  }
  return legacy.flatMap(v0 => {
    const { identityKey, kind, gitRemoteKeys } = v0
    const same = byIdentity.get(identityKey)
    if (same) return [{ identityKey, kind, v0, v1Beta: same }]
    const remote = kind === 'local' ? gitRemoteKeys.find(key => byRemote.has(key)) : undefined
    return remote === undefined ? [] : [{ identityKey: remote, kind, v0, v1Beta: byRemote.get(remote)! }]
  })
}

interface LegacyProjectSelection {
  /** Older projects that are not imported. */
  skipLegacyProjectIds: Set<string>
  /** Current projects that give way to older ones. */
  replaceAppProjectIds: Set<string>
}

/** What follows from the person's choices. Without a choice, the current project is kept. */
export function buildLegacyProjectSelection(
  conflicts: readonly ProjectConflict[],
  choices: ImportRequest['conflictChoices'] = {},
): LegacyProjectSelection {
  const isReplaced = ({ identityKey }: ProjectConflict) =>
    Object.hasOwn(choices, identityKey) && choices[identityKey] === 'v0'
  const replaceAppProjectIds = new Set(conflicts.filter(isReplaced).map(({ v1Beta }) => v1Beta.id))
  // Two older projects can be in conflict with the same current one. If that is replaced for one of them, the other has
  // to be imported as well, or it would be lost.
  const skipped = conflicts.filter(({ v1Beta }) => !replaceAppProjectIds.has(v1Beta.id))
  return { replaceAppProjectIds, skipLegacyProjectIds: new Set(skipped.map(({ v0 }) => v0.id)) }
}
