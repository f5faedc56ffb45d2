import type { Project } from '#shared/projects.ts'

import { all, db, first, run } from '../../core/db/index.ts'
import { safePathSegment, type ProjectSettingsProvider } from '../project-config/index.ts'

export function noteWorktreeDirectory(projectId: string, directory: string): void {
  const note = db.insertInto('worktree_directories').values({ project_id: projectId, directory })
  run(note.onConflict(row => row.doNothing()))
}

/**
 * Returns the directories that may have worktrees of the project, after the one for new worktrees. That one is stored, so
 * that its worktrees are still found when the person has chosen another.
 */
export async function findWorktreeDirectories({ id }: Project, settings: ProjectSettingsProvider): Promise<string[]> {
  const directory = await settings.getWorktreeDirectory()
  noteWorktreeDirectory(id, directory)
  const rows = all(db.selectFrom('worktree_directories').select('directory').where('project_id', '=', id))
  // Earlier versions did not store it. Most projects began with the default one.
  return [...new Set([directory, ...rows.map(row => row.directory), settings.defaultWorktreeDirectory])]
}

/**
 * The name of the folder that holds the project's worktrees. It is stored, so that a renamed project keeps its worktrees
 * where they are.
 */
export function getPoolFolderName(project: Project): string {
  const pool = db.selectFrom('worktree_pools').select('folder_name').where('project_id', '=', project.id)
  const known = first(pool)
  if (known) return known.folder_name
  const name = nameFor(project)
  run(db.insertInto('worktree_pools').values({ project_id: project.id, folder_name: name }))
  return name
}

function nameFor({ type, id, name }: Project): string {
  const isPlain = type === 'ssh' && !name.includes('/') && !['', '.', '..'].includes(name)
  return isPlain ? name : safePathSegment(name, id)
}
