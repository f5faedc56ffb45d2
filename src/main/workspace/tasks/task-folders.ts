import type { Task } from '#shared/tasks.ts'

import { all, db, first, run } from '../../core/db/index.ts'
import { isInFolder, isSameFolder } from '../../host/fs/index.ts'
import { isHeldBack, workspaceRegistry, type OpenProject } from '../workspaces/index.ts'
import type { FindOccupant } from '../worktrees/index.ts'
import { updateTask } from './task-records.ts'
import { localWorkspaceId, sshWorkspaceId } from './workspace-ids.ts'

/**
 * The folder in which a task works, with all links resolved. A task keeps it whatever is checked out there, and whatever
 * its branch is called. Returns undefined for a task in its project's own folder.
 */
export function getTaskFolder(taskId: string): string | undefined {
  return first(db.selectFrom('task_folders').select('folder').where('task_id', '=', taskId))?.folder
}

/**
 * Call this before anything is done in the folder, so that its owner is known whatever happens next. Returns the id of
 * the folder's workspace.
 */
export function enterFolder(project: OpenProject, task: Task, folder: string): string {
  const workspaceId = chooseWorkspaceId(project, task, folder)
  const store = db.insertInto('task_folders').values({ task_id: task.id, folder })
  const entered = updateTask(task.id, { workspace_id: workspaceId }, () => {
    run(store.onConflict(row => row.column('task_id').doUpdateSet({ folder })))
  })
  if (!entered) throw new Error('The task was deleted')
  return workspaceId
}

/** Call this when the folder of an archived task was removed. Others may use its path from now on. */
export function leaveFolder(taskId: string): void {
  const folder = getTaskFolder(taskId)
  if (folder === undefined) return
  updateTask(taskId, { former_folder: folder }, () => {
    run(db.deleteFrom('task_folders').where('task_id', '=', taskId))
  })
}

/** The folder that was removed when the task was archived. Many agents find their sessions by its path. */
export function getFormerFolder(taskId: string): string | undefined {
  return first(db.selectFrom('tasks').select('former_folder').where('id', '=', taskId))?.former_folder ?? undefined
}

const tasksInFolders = db.selectFrom('task_folders').innerJoin('tasks', 'tasks.id', 'task_folders.task_id')

/** A deleted project, with what its tasks used. Their rows are deleted with it. */
interface DeletedProject {
  id: string
  path: string
  tasks: { folder: string | null; task_branch: string | null; archived_at: string | null }[]
}

/** Those that were deleted since the program started. */
const deletedProjects: DeletedProject[] = []

/**
 * Call this right before the rows of a project are deleted. Tasks that are just being removed may share a folder or a
 * branch with its tasks.
 */
export function noteDeletedProject({ id, path }: { id: string; path: string }): void {
  const tasks = db
    .selectFrom('tasks')
    .leftJoin('task_folders', 'tasks.id', 'task_folders.task_id')
    .select(['folder', 'task_branch', 'archived_at'])
  deletedProjects.push({ id, path, tasks: all(tasks.where('project_id', '=', id)) })
}

/** Tells later which projects were deleted after this moment. */
export function countDeletedProjects(): number {
  return deletedProjects.length
}

/** Whether a project had a task on this branch and was deleted since. It may have been on another repository. */
export function wasBranchInUse(branch: string, deletedBefore: number): boolean {
  return deletedProjects.slice(deletedBefore).some(({ tasks }) => tasks.some(task => task.task_branch === branch))
}

/**
 * Tells who works in a folder, and has to be called before one is removed. Returns a project that was added there, a
 * task (live or not), or a deleted task that still has something running. A folder inside another task's folder belongs
 * to that task too. The machine is ignored, since two connections can lead to the same host.
 */
export const findOccupant: FindOccupant = (folder, { archivedToo, deletedBefore = Infinity }) => {
  const deleted = deletedProjects.slice(deletedBefore)
  const projects = [...deleted, ...all(db.selectFrom('projects').select(['id', 'path']))]
  const isHere = ({ folder: path, archived_at }: { folder: string | null; archived_at: string | null }) => {
    if (path === null || (archived_at !== null && !archivedToo)) return false
    // Worktrees can lie inside a project's own folder, but do not belong to the work there.
    const isAround = () => isInFolder(folder, path) && !projects.some(item => isSameFolder(item.path, path))
    return isInFolder(path, folder) || isAround()
  }
  const project =
    projects.find(({ path }) => isInFolder(path, folder)) ?? deleted.find(({ tasks }) => tasks.some(isHere))
  if (project) return { kind: 'project', id: project.id }

  const task = all(tasksInFolders.select(['id', 'folder', 'archived_at'])).find(isHere)
  const id = task?.id ?? workspaceRegistry.getPlaces().find(place => isInFolder(place, folder))
  return id === undefined ? undefined : { kind: 'task', id }
}

/** Whether the files of a folder are a stranger's, and the person has not allowed commands there. */
export function isHeldBackFolder(folder: string): boolean {
  const tenants = all(tasksInFolders.select(['workspace_id', 'is_strangers']).where('folder', '=', folder))
  return tenants.some(({ workspace_id: id, is_strangers }) =>
    isHeldBack({ id: id ?? '', isStrangers: is_strangers === 1 }),
  )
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
  if (isSameFolder(folder, repoPath)) return makeId(projectId, undefined)
  const others = tasksInFolders.where('project_id', '=', projectId).where('id', '!=', task.id)
  const neighbours = all(others.select('workspace_id').where('folder', '=', folder).orderBy('id'))
  const shared = neighbours.find(({ workspace_id }) => workspace_id)?.workspace_id
  if (shared) return shared
  const isFree = (id: string) =>
    !first(others.select('id').where('workspace_id', '=', id)) && !workspaceRegistry.isTaken(id, projectId, folder)
  const id = makeId(projectId, task.taskBranch)
  return [task.workspaceId, id].find(item => item !== undefined && isFree(item)) ?? `${id}:${task.id}`
}
