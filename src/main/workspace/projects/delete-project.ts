import { db, run } from '../../core/db/index.ts'
import { telemetryService } from '../../core/telemetry/index.ts'
import { viewStateService } from '../../core/view-state/index.ts'
import { getTasks, leaveMachinesOf, noteDeletedProject, taskManager, taskRemovals } from '../tasks/index.ts'
import { projectEvents } from './project-events.ts'
import { projectManager } from './project-manager.ts'
import { getProjectById } from './project-records.ts'

/** Each can take a while, since the tasks run their scripts at the end. */
const deletions = new Map<string, Promise<void>>()

/**
 * Ends everything that runs for the project and deletes its rows. Its folder, worktrees and branches stay, as do
 * machines with work.
 */
export async function deleteProject(projectId: string): Promise<void> {
  const deletion = deletions.get(projectId) ?? carryOut(projectId).finally(() => deletions.delete(projectId))
  deletions.set(projectId, deletion)
  await deletion
}

/** Undefined for a project that is not being deleted. */
export function findDeletion(projectId: string): Promise<void> | undefined {
  return deletions.get(projectId)
}

async function carryOut(projectId: string): Promise<void> {
  const project = projectManager.getProject(projectId)
  if (project) {
    await Promise.allSettled(
      getTasks(projectId).map(async ({ id, archivedAt }) => {
        viewStateService.del(`task:${id}`)
        // Archived tasks have already ended. There may be hundreds, and each would start a command.
        if (archivedAt === undefined) await taskRemovals.endTask(project, id, { isDeleted: false })
      }),
    )
  }
  await projectEvents.callHook('project:deleting', projectId)
  const row = getProjectById(projectId)
  if (row) noteDeletedProject(row)
  run(db.deleteFrom('projects').where('id', '=', projectId))
  viewStateService.del(`project:${projectId}`)
  projectEvents._emit('project:deleted', projectId)
  // Ends tasks that became live meanwhile. No others can, since their rows are gone.
  await taskManager.teardownAllForProject(projectId, 'terminate')
  await projectManager.closeProject(projectId)
  leaveMachinesOf(projectId)
  telemetryService.capture('project_deleted', { project_id: projectId })
}
