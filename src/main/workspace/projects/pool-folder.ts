import type { Project } from '#shared/projects.ts'

import { KV } from '../../core/kv/index.ts'
import { safePathSegment } from '../project-config/index.ts'

/** The names of the folders that hold projects' worktrees, by the projects' ids. */
const names = new KV<Record<string, string>>('worktree-pool')

/** The name is stored, so that a renamed project keeps its worktrees where they are. */
export function getPoolFolderName(project: Project): string {
  const known = names.get(project.id)
  if (known !== null) return known
  const name = nameFor(project)
  names.set(project.id, name)
  return name
}

export function forgetPoolFolderName(projectId: string): void {
  names.del(projectId)
}

function nameFor({ type, id, name }: Project): string {
  const isPlain = type === 'ssh' && !name.includes('/') && !['', '.', '..'].includes(name)
  return isPlain ? name : safePathSegment(name, id)
}
