import type { Project } from '#shared/projects.ts'

import { db, first, run } from '../../core/db/index.ts'
import { safePathSegment } from '../project-config/index.ts'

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
