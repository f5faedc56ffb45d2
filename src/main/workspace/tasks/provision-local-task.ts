import { taskCreationWarningChannel } from '#shared/events.ts'
import type { ProjectSettings } from '#shared/project-settings.ts'
import type { Task } from '#shared/tasks.ts'

import { events } from '../../core/events/index.ts'
import { log } from '../../core/log/index.ts'
import { createWorkspaceFactory, forgetAllowance, workspaceRegistry, type OpenProject } from '../workspaces/index.ts'
import { TaskFolderFailure } from './provision-error.ts'
import { startSessions, type ProvisionedTask, type Provisioning } from './provisioning.ts'
import { followBranch, hasOwnBranch } from './task-branches.ts'
import { chooseWorkspaceId, enterFolder, getFormerFolder, getTaskFolder } from './task-folders.ts'
import { updateTask } from './task-records.ts'

/** Provisions a task in a worktree of its project or in the project's own folder, here or on an SSH host. */
export async function provisionLocalTask(provisioning: Provisioning): Promise<ProvisionedTask> {
  const { project, hasNewBranch, settings, begin, resolveEnv, logPrefix } = provisioning
  const { projectId, defaultWorkspaceType: type } = project
  begin('resolving-worktree', 'Resolving worktree…')
  const { task: followed, hasBranch } = hasNewBranch
    ? { task: provisioning.task, hasBranch: true }
    : await followBranch(project, provisioning.task)
  const { task, path, place, workspaceId: id } = await resolveTaskWorkDir(followed, project, { hasBranch, settings })

  begin('initialising-workspace', 'Initialising workspace…')
  const context = { task, path, project, resolveEnv, sharesRepository: true, logPrefix }
  const [workspace] = await Promise.all([
    workspaceRegistry.acquire(id, projectId, createWorkspaceFactory(id, type, context), place),
    hasNewBranch || mendBranch(project, task, path),
  ])

  const live = await startSessions({ ...provisioning, task }, workspace, async () =>
    type.kind === 'local'
      ? { worktreeGitDir: await workspace.git.getWorktreeGitDir() }
      : { sshConnectionId: type.connectionId },
  )
  project.worktreeService.noteUse(place)
  return live
}

/** Never fails, since the task can be opened anyway. */
async function mendBranch({ projectId, worktreeService }: OpenProject, task: Task, path: string): Promise<void> {
  try {
    const damaged = await worktreeService.mendBranch(path)
    if (!damaged) return
    const { branch, commit } = damaged
    const consequence = commit
      ? `It is back at its last complete commit, ${commit.slice(0, 7)}. Everything since then is shown as changes.`
      : 'All files look new now. Do not discard them, since that would delete them.'
    const title = `The branch of "${task.name}" was damaged`
    const message = `Git could no longer read "${branch}", as after a power cut. ${consequence}`
    events.emit(taskCreationWarningChannel, { projectId, warning: { title, message } })
  } catch (error) {
    log.warn('Failed to look for a damaged branch', { taskId: task.id, error: String(error) })
  }
}

interface WorkDir {
  path: string
  /** The path with all links resolved. */
  place: string
  workspaceId: string
  /** Marked as a stranger's if its new folder has their commits. */
  task: Task
}

async function resolveTaskWorkDir(
  task: Task,
  project: OpenProject,
  known: { hasBranch: boolean; settings: Promise<ProjectSettings> },
): Promise<WorkDir> {
  const { taskBranch, sourceBranch } = task
  const { worktreeService, repoPath } = project
  if (taskBranch === undefined) {
    return { path: repoPath, place: repoPath, workspaceId: chooseWorkspaceId(project, task, repoPath), task }
  }
  let [place, workspaceId] = ['', '']
  const enter = (folder: string) => {
    place = folder
    workspaceId = enterFolder(project, task, folder)
  }
  const lastBranch = task.checkedOutBranch === taskBranch ? undefined : task.checkedOutBranch
  const isVisited =
    lastBranch !== undefined && (await project.repository.isStrangersBranch({ type: 'local', branch: lastBranch }))
  let isStrangers = task.isStrangers
  const onCreated = (folder: { isStrangers: boolean }) => {
    forgetAllowance(workspaceId)
    if (isStrangers || isVisited || !folder.isStrangers) return
    isStrangers = true
    updateTask(task.id, { is_strangers: true })
  }
  const onLeftBehind = (reason: string) => {
    const title = `"${task.name}" goes on with its own branch`
    const message = `It has last worked on "${lastBranch}", which ${reason}.`
    events.emit(taskCreationWarningChannel, { projectId: project.projectId, warning: { title, message } })
  }
  const before = getTaskFolder(task.id)
  const former = before ?? getFormerFolder(task.id)
  const tenant = {
    before,
    former,
    lastBranch,
    ...known,
    enter,
    onCreated,
    onLeftBehind,
    isStrangers: isStrangers || isVisited,
  }
  // Both return an existing worktree too. Unlike `getWorktree` they wait for one that is just being removed.
  const folder = hasOwnBranch(task)
    ? await worktreeService.checkoutBranchWorktree(sourceBranch, taskBranch, tenant)
    : await worktreeService.checkoutExistingBranch(taskBranch, tenant, task.pullRequest)
  if (!folder.success) throw new TaskFolderFailure(folder.error, taskBranch)
  return { path: folder.data, place, workspaceId, task: { ...task, isStrangers } }
}
