/*
 * Counts the projects and tasks in the two older databases and finds the projects that are in
 * both. Each database is opened, read and closed by itself, so a failure in one leaves an empty
 * source with a message while the other still counts. The full project lists are kept until the
 * conflicts are found; the result for each source has only their number.
 */
import { existsSync } from 'node:fs'
import type { DatabaseSync } from 'node:sqlite'

import { errorMessage } from '#shared/error-message.ts'
import type { LegacyPortPreview, ProjectInfo } from '#shared/legacy-port.ts'

import { log } from '../../core/log/index.ts'
import { openLegacyReadOnly, resolveBetaDatabasePath, resolveLegacyDatabasePath } from './files.ts'
import { readLegacyRows } from './legacy-rows.ts'
import { findProjectConflicts } from './project-conflicts.ts'
import { readAppProjectInfos, readLegacyProjects } from './project-infos.ts'

interface Source {
  projects: ProjectInfo[]
  tasks: number
  /**
   * Set only if the file exists but reading it failed; such a source is still reported as
   * available.
   */
  problem?: string
}

/** Tells what the older databases contain, as far as they can be read. */
export function createLegacyPortPreview(userDataPath: string): LegacyPortPreview {
  const legacyPath = resolveLegacyDatabasePath(userDataPath)
  const v0 = readSource(legacyPath, legacy => ({
    projects: readLegacyProjects(legacy).projects,
    tasks: readLegacyRows(legacy, 'tasks', ['id']).length,
  }))
  const betaPath = resolveBetaDatabasePath(userDataPath)
  // Only tasks of listed projects count here, whereas the count for v0 takes every row of its
  // table.
  const v1Beta = readSource(betaPath, beta => {
    const projects = readAppProjectInfos(beta)
    return { projects, tasks: projects.reduce((sum, { taskCount }) => sum + taskCount, 0) }
  })
  const count = ({ projects, ...source }: Source) => ({ projects: projects.length, ...source })
  return {
    sources: {
      v0: { available: existsSync(legacyPath), ...count(v0) },
      v1Beta: { available: existsSync(betaPath), ...count(v1Beta) },
    },
    conflicts: findProjectConflicts(v0.projects, v1Beta.projects),
    projects: v0.projects.length,
    tasks: v0.tasks,
  }
}

/** A file that is missing or damaged has nothing, but hides nothing of the other one. */
function readSource(path: string, read: (database: DatabaseSync) => Source): Source {
  const nothing = { projects: [], tasks: 0 }
  if (!existsSync(path)) return nothing
  let database: DatabaseSync | undefined
  try {
    database = openLegacyReadOnly(path)
    // Reading happens before the database is closed below, so the callback has to return finished
    // data and no open query.
    return read(database)
  } catch (error) {
    const problem = errorMessage(error)
    log.warn('legacy-port controller: failed to read preview counts', { error: problem })
    return { ...nothing, problem }
  } finally {
    database?.close()
  }
}
