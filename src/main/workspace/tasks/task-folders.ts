import { isWithin } from '#shared/paths.ts'
import type { Task } from '#shared/tasks.ts'

import { all, db } from '../../core/db/index.ts'
import { KV } from '../../core/kv/index.ts'
import { workspaceRegistry, type OpenProject } from '../workspaces/index.ts'
import type { FindOccupant } from '../worktrees/index.ts'
import { findTask, updateTask } from './task-records.ts'
import { localWorkspaceId, sshWorkspaceId } from './workspace-ids.ts'

/**
 * The folders in which tasks work, by task id and with all links resolved. A task keeps its folder whatever is checked
 * out there, and whatever its branch is called. Tasks in their project's own folder are not listed.
 */
const folders = new KV<Record<string, string>>('task-folder')

export function getTaskFolder(taskId: string): string | undefined {
  return folders.get(taskId) ?? undefined
}

/**
 * Call this before anything is done in the folder, so that its owner is known whatever happens next. Returns the id of
 * the folder's workspace.
 */
export function enterFolder(project: OpenProject, task: Task, folder: string): string {
  const workspaceId = chooseWorkspaceId(project, task, folder)
  const entered = updateTask(task.id, { workspace_id: workspaceId }, () => folders.setOrThrow(task.id, folder))
  if (!entered) throw new Error('The task was deleted')
  return workspaceId
}

export function leaveFolder(taskId: string): void {
  folders.del(taskId)
}

/** For a deleted project, whose folders stay although no task works there any more. */
export function leaveFoldersOfDeletedTasks(): void {
  for (const taskId of Object.keys(folders.getAll())) if (!findTask(taskId)) folders.del(taskId)
}

/**
 * Tells who works in a folder, and has to be called before one is removed. Returns a project that was added there, a
 * task (live or not), or a deleted task that still has something running. A folder inside another task's folder belongs
 * to that task too. The machine is ignored, since two connections can lead to the same host.
 */
export const findOccupant: FindOccupant = (folder, { archivedToo }) => {
  const projects = all(db.selectFrom('projects').select(['id', 'path']))
  const project = projects.find(({ path }) => isInside(path, folder))
  if (project) return { kind: 'project', id: project.id }

  for (const [taskId, path] of Object.entries(folders.getAll())) {
    if (path === undefined) continue
    // Worktrees can lie inside a project's own folder, but do not belong to the work there.
    const isAround = () => isInside(folder, path) && !projects.some(item => item.path === path)
    if (!isInside(path, folder) && !isAround()) continue
    const task = findTask(taskId)
    if (task && (archivedToo || task.archivedAt === undefined)) return { kind: 'task', id: taskId }
  }
  const live = workspaceRegistry.getPlaces().find(place => isInside(place, folder))
  return live === undefined ? undefined : { kind: 'task', id: live }
}

/** Whether `path` is the folder or inside it. Accepts paths of any system. */
function isInside(path: string, folder: string): boolean {
  return isWithin(path.replaceAll('\\', '/'), folder.replaceAll('\\', '/'))
}

/**
 * All tasks of a project that work in a folder share one workspace id. It stays the same when branches are renamed,
 * because unsaved text is stored under it.
 */
export function chooseWorkspaceId(
  { projectId, repoPath, defaultWorkspaceType }: OpenProject,
  task: Task,
  folder: string,
): string {
  const makeId = defaultWorkspaceType.kind === 'local' ? localWorkspaceId : sshWorkspaceId
  if (folder === repoPath) return makeId(projectId, undefined)
  const neighbours = Object.entries(folders.getAll()).filter(([taskId, path]) => path === folder && taskId !== task.id)
  for (const [taskId] of neighbours) {
    const neighbour = findTask(taskId)
    if (neighbour?.projectId === projectId && neighbour.workspaceId) return neighbour.workspaceId
  }
  const ofProject = db.selectFrom('tasks').select('id').where('project_id', '=', projectId).where('id', '!=', task.id)
  const isFree = (id: string) =>
    !all(ofProject.where('workspace_id', '=', id)).some(other => getTaskFolder(other.id) !== undefined) &&
    !workspaceRegistry.isTaken(id, projectId, folder)
  const id = makeId(projectId, task.taskBranch)
  return [task.workspaceId, id].find(item => item !== undefined && isFree(item)) ?? `${id}:${task.id}`
}
