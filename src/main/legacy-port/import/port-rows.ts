/*
 * Runs the import of the rows in the order their references need: connections, projects, tasks,
 * conversations. Each step fills the part of the shared `remap` that a later one reads, so the
 * calls cannot change places. The person's choices about conflicts are turned into two sets of ids
 * first, one of older projects to skip and one of current projects to delete.
 */
import type { DatabaseSync } from 'node:sqlite'

import type { ImportRequest } from '#shared/legacy-port.ts'

import { sqlite } from '../../core/db/index.ts'
import {
  buildLegacyProjectSelection,
  findProjectConflicts,
  readAppProjectInfos,
  readLegacyProjects,
  readLegacyPtySessionTargets,
} from '../sources/index.ts'
import { portConversations, type SessionRename } from './port-conversations.ts'
import { portProjects, portSshConnections } from './port-projects.ts'
import { createRemapTables, logSummary } from './port-record.ts'
import { portTasks } from './port-tasks.ts'
import { deleteProjectsById } from './replace-data.ts'

/** Adds the rows of the first generation's database to the current ones. Returns what is to be renamed in tmux. */
export function portLegacyRows(
  legacy: DatabaseSync,
  userDataPath: string,
  conflictChoices: ImportRequest['conflictChoices'],
): SessionRename[] {
  const remap = createRemapTables()
  const found = readLegacyProjects(legacy)
  const conflicts = findProjectConflicts(found.projects, readAppProjectInfos(sqlite()))
  const { skipLegacyProjectIds, replaceAppProjectIds } = buildLegacyProjectSelection(conflicts, conflictChoices)
  // Comes before the inserts, so that the older projects no longer meet the ones they replace,
  // neither by identity nor by id.
  deleteProjectsById(replaceAppProjectIds)

  const imported = found.projects.filter(({ id }) => !skipLegacyProjectIds.has(id))
  // May contain null, from projects without a connection. That matches no row, because connections
  // without an id are skipped before the lookup.
  const connectionIds = new Set(imported.map(({ sshConnectionId }) => sshConnectionId))
  const connections = portSshConnections(legacy, remap, connectionIds)
  const projects = portProjects(found, remap, skipLegacyProjectIds)
  const tasks = portTasks(legacy, remap, found.projects)
  const conversations = portConversations(legacy, remap, readLegacyPtySessionTargets(userDataPath))
  for (const summary of [connections, projects, tasks, conversations.summary]) logSummary(summary)
  return conversations.renames
}
