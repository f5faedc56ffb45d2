import { PROJECT_CONFIG_FILE } from '#shared/project-settings.ts'
import type { Project } from '#shared/projects.ts'

import { all, db, first, NOW, run, transaction } from '../../core/db/index.ts'
import { openFolder, reachMachine, type WorkspaceType } from '../workspaces/index.ts'
import { projectEvents } from './project-events.ts'
import { projectManager } from './project-manager.ts'
import { getProjectById, mapProjectRowToProject } from './project-records.ts'
import { openRepository, refuseTakenPath } from './register-project.ts'
import { follow, renewWorktreeLinks, type Move } from './worktree-links.ts'
import { noteWorktreeDirectory } from './worktree-pools.ts'

/**
 * Gives a project whose folder was moved its new path. Its tasks keep their worktrees. Throws if the folder holds
 * another repository.
 */
export async function relocateProject(projectId: string, folder: string): Promise<Project> {
  const project = getProjectById(projectId)
  if (!project) throw new Error('The project was deleted')
  const machine = await machineOf(project)
  if (await openRepository(machine, project.path)) throw new Error(`The project is still at ${project.path}`)
  const git = await openRepository(machine, folder)
  const found = await git?.detectInfo()
  if (!found?.isGitRepo) throw new Error('There is no git repository in this folder')
  const move = { from: project.path, to: found.rootPath }
  refuseTakenPath(machine, move.to)
  if (!(await isSameRepository(machine, project, move.to))) {
    throw new Error(`This is another repository than that of "${project.name}"`)
  }

  await projectManager.closeProject(projectId)
  // Done before the path is stored, so that the person can repeat it if the program ends meanwhile.
  await renewWorktreeLinks(machine, move)
  await moveWorktreeDirectory(machine, move)
  const moved = storeMove(projectId, move)
  projectEvents._emit('project:updated', moved)
  return moved
}

function machineOf(project: Project): Promise<WorkspaceType> {
  if (project.type === 'local') return reachMachine(undefined)
  if (project.connectionId === null) throw new Error('The SSH connection of this project was deleted')
  return reachMachine(project.connectionId)
}

/** Whether the repository has the commit that was checked out when the project was last opened. */
async function isSameRepository(machine: WorkspaceType, { id }: Project, path: string): Promise<boolean> {
  const commit = first(db.selectFrom('projects').select('known_commit').where('id', '=', id))?.known_commit
  if (!commit) return true
  const { ctx } = openFolder(machine, path)
  return ctx.exec('git', ['cat-file', '-e', `${commit}^{commit}`]).then(
    () => true,
    () => false,
  )
}

/** The settings name the folder for worktrees with its whole path, even if it lies inside the project. */
async function moveWorktreeDirectory(machine: WorkspaceType, move: Move): Promise<void> {
  const { fs } = openFolder(machine, move.to)
  if (!(await fs.exists(PROJECT_CONFIG_FILE))) return
  const { content, truncated, lossy } = await fs.read(PROJECT_CONFIG_FILE)
  const [whole, start = '', directory = ''] = /("worktreeDirectory"\s*:\s*)("(?:[^"\\]|\\.)*")/.exec(content) ?? []
  if (whole === undefined || truncated || lossy) return
  const before = JSON.parse(directory) as string
  const after = before.startsWith(move.from) ? follow(before, move) : before
  if (after !== before)
    await fs.write(
      PROJECT_CONFIG_FILE,
      content.replace(whole, () => start + JSON.stringify(after)),
    )
}

function storeMove(projectId: string, move: Move): Project {
  const followAll = <Row extends { folder: string | null }>(
    rows: Row[],
    update: (row: Row, folder: string) => Parameters<typeof run>[0],
  ) => {
    for (const row of rows) if (row.folder !== null) run(update(row, follow(row.folder, move)))
  }
  return transaction(() => {
    const ofProject = db.selectFrom('tasks').where('project_id', '=', projectId)
    const folders = ofProject.innerJoin('task_folders', 'tasks.id', 'task_id').select(['task_id', 'folder'])
    followAll(all(folders), ({ task_id }, folder) =>
      db.updateTable('task_folders').set({ folder }).where('task_id', '=', task_id),
    )
    followAll(all(ofProject.select(['id', 'former_folder as folder'])), ({ id }, folder) =>
      db.updateTable('tasks').set({ former_folder: folder }).where('id', '=', id),
    )
    const removals = db.selectFrom('task_removals').select(['id', 'folder']).where('project_id', '=', projectId)
    followAll(all(removals), ({ id }, folder) => db.updateTable('task_removals').set({ folder }).where('id', '=', id))
    const directories = db.selectFrom('worktree_directories').select('directory').where('project_id', '=', projectId)
    for (const { directory } of all(directories)) noteWorktreeDirectory(projectId, follow(directory, move))
    const update = db.updateTable('projects').set({ path: move.to, updated_at: NOW }).where('id', '=', projectId)
    const row = first(update.returningAll())
    if (!row) throw new Error('The project was deleted')
    return mapProjectRowToProject(row)
  })
}
