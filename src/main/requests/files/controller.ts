import { planEventChannel } from '#shared/events.ts'
import { err, ok, type Err, type Result } from '#shared/result.ts'
import { createRPCController } from '#shared/rpc.ts'

import { all, db } from '../../core/db/index.ts'
import { events } from '../../core/events/index.ts'
import { filePageServer } from '../../host/file-pages/index.ts'
import { setWatchPaths, stopWatching } from '../../host/file-watches/index.ts'
import {
  alreadyExists,
  FileSystemError,
  isOnHost,
  type IFileSystem,
  type ListOptions,
  type SearchOptions,
} from '../../host/fs/index.ts'
import { taskManager } from '../../workspace/tasks/index.ts'
import { resolveWorkspace } from '../../workspace/workspaces/index.ts'
import { copyInto, localProjectPath } from './copy-to-project.ts'

type FilesError = { type: 'not_found'; entity: 'filesystem'; detail?: string } | { type: 'fs_error'; message: string }

export interface ProjectWorkspaceInfo {
  workspaceId: string
  /** The workspace's folder. */
  path: string
  taskName: string
}

const notFound = (): Err<FilesError> => err({ type: 'not_found', entity: 'filesystem' })
const fsError = (message: string): Err<FilesError> => err({ type: 'fs_error', message })

/** Runs `work` with the files of an open workspace. */
async function withFiles<T>(
  projectId: string,
  workspaceId: string,
  work: (fs: IFileSystem) => Promise<T>,
): Promise<Result<T, FilesError>> {
  const workspace = resolveWorkspace(projectId, workspaceId)
  if (!workspace) return notFound()
  try {
    return ok(await work(workspace.fs))
  } catch (error) {
    return fsError(error instanceof UnsupportedOperation ? error.message : String(error))
  }
}

class UnsupportedOperation extends Error {}

/** Throws if the file system does not have this optional operation. */
function having<K extends keyof IFileSystem>(
  fs: IFileSystem,
  operation: K,
): IFileSystem & Required<Pick<IFileSystem, K>> {
  if (!fs[operation]) throw new UnsupportedOperation(`${operation} not supported by this filesystem`)
  return fs as IFileSystem & Required<Pick<IFileSystem, K>>
}

/** Tells the window when the system does not let the person change a file. */
async function announceRefusal<T>(
  type: 'write_blocked' | 'remove_blocked',
  projectId: string,
  filePath: string,
  change: Promise<T>,
): Promise<T> {
  try {
    return await change
  } catch (error) {
    if (error instanceof FileSystemError && error.code === 'PERMISSION_DENIED')
      events.emit(planEventChannel, { type, root: projectId, relPath: filePath, message: error.message })
    throw error
  }
}

/** A new file or folder must not replace one that is there. */
async function assertFree(fs: IFileSystem, path: string): Promise<void> {
  if (await fs.stat(path)) throw alreadyExists(path)
}

/** The files of open workspaces. Paths are relative to the workspace's folder. */
export const filesController = createRPCController({
  listFiles: (projectId: string, workspaceId: string, dirPath: string, options?: ListOptions) =>
    withFiles(projectId, workspaceId, fs => fs.list(dirPath, options)),

  readFile: (projectId: string, workspaceId: string, filePath: string, maxBytes?: number) =>
    withFiles(projectId, workspaceId, fs => fs.read(filePath, maxBytes)),

  writeFile: (projectId: string, workspaceId: string, filePath: string, content: string) =>
    withFiles(projectId, workspaceId, fs =>
      announceRefusal('write_blocked', projectId, filePath, fs.write(filePath, content)),
    ),

  removeFile: (projectId: string, workspaceId: string, filePath: string, options?: { recursive?: boolean }) =>
    withFiles(projectId, workspaceId, async fs =>
      announceRefusal('remove_blocked', projectId, filePath, having(fs, 'remove').remove(filePath, options)),
    ),

  /** Makes an empty file, and the folders above it. */
  createFile: (projectId: string, workspaceId: string, filePath: string) =>
    withFiles(projectId, workspaceId, async fs => {
      await assertFree(fs, filePath)
      await announceRefusal('write_blocked', projectId, filePath, fs.write(filePath, ''))
      return {}
    }),

  mkdir: (projectId: string, workspaceId: string, dirPath: string) =>
    withFiles(projectId, workspaceId, async fs => {
      await assertFree(fs, dirPath)
      await fs.mkdir(dirPath, { recursive: true })
      return {}
    }),

  copyPath: (projectId: string, workspaceId: string, srcPath: string, destPath: string) =>
    withFiles(projectId, workspaceId, async fs => {
      await assertFree(fs, destPath)
      await fs.copyPath(srcPath, destPath)
      return {}
    }),

  /** Fails when something exists at the new path. */
  renameFile: (projectId: string, workspaceId: string, oldPath: string, newPath: string) =>
    withFiles(projectId, workspaceId, async fs => {
      await fs.rename(oldPath, newPath)
      return {}
    }),

  readImage: (projectId: string, workspaceId: string, filePath: string) =>
    withFiles(projectId, workspaceId, async fs => having(fs, 'readImage').readImage(filePath)),

  searchFiles: (projectId: string, workspaceId: string, query: string, options?: SearchOptions) =>
    withFiles(projectId, workspaceId, fs => fs.search(query, options)),

  statFile: (projectId: string, workspaceId: string, filePath: string) =>
    withFiles(projectId, workspaceId, async fs => ({ entry: (await fs.stat(filePath)) ?? null })),

  fileExists: (projectId: string, workspaceId: string, filePath: string) =>
    withFiles(projectId, workspaceId, async fs => ({ exists: await fs.exists(filePath) })),

  getProjectConfig: (projectId: string, workspaceId: string) =>
    withFiles(projectId, workspaceId, async fs => having(fs, 'getProjectConfig').getProjectConfig()),

  saveProjectConfig: (projectId: string, workspaceId: string, content: string) =>
    withFiles(projectId, workspaceId, async fs => having(fs, 'saveProjectConfig').saveProjectConfig(content)),

  importLocalPath: (projectId: string, workspaceId: string, localAbsPath: string, destRelPath: string) =>
    withFiles(projectId, workspaceId, async fs => {
      const local = having(fs, 'importLocalPath')
      await assertFree(fs, destRelPath)
      await local.importLocalPath(localAbsPath, destRelPath)
      return {}
    }),

  saveAttachment: (projectId: string, workspaceId: string, srcPath: string, subdir?: string) =>
    withFiles(projectId, workspaceId, async fs => having(fs, 'saveAttachment').saveAttachment(srcPath, subdir)),

  /** Where the embedded browser can open a file. Files of an SSH host have no such address. */
  async getPageAddress(
    projectId: string,
    workspaceId: string,
    filePath: string,
  ): Promise<Result<{ url: string }, FilesError>> {
    const workspace = resolveWorkspace(projectId, workspaceId)
    if (!workspace) return notFound()
    if (isOnHost(workspace.fs)) return fsError('Files of an SSH host cannot be opened in the browser')
    return ok({ url: await filePageServer.getAddress(workspace.path, filePath) })
  },

  /** The open workspaces of a project's tasks. */
  listProjectWorkspaces(projectId: string): Result<ProjectWorkspaceInfo[], FilesError> {
    const open = taskManager.getActiveTaskIds(projectId).flatMap(taskId => {
      const workspaceId = taskManager.getWorkspaceId(taskId)
      const workspace = workspaceId && resolveWorkspace(projectId, workspaceId)
      return workspace ? [{ taskId, workspaceId, path: workspace.path }] : []
    })
    const taskIds = open.map(({ taskId }) => taskId)
    const names = new Map(
      all(db.selectFrom('tasks').select(['id', 'name']).where('id', 'in', taskIds)).map(task => [task.id, task.name]),
    )
    return ok(open.map(({ taskId, ...workspace }) => ({ ...workspace, taskName: names.get(taskId) ?? taskId })))
  },

  /** Copies or links files into another project on this machine, or into one of its open workspaces. */
  async copyToProject(
    srcProjectId: string,
    srcWorkspaceId: string,
    srcPaths: string[],
    destProjectId: string,
    asSymlink: boolean,
    destWorkspaceId?: string,
  ): Promise<Result<Record<string, never>, FilesError>> {
    if (!resolveWorkspace(srcProjectId, srcWorkspaceId)) return notFound()
    const project = localProjectPath(destProjectId)
    const workspace = destWorkspaceId ? resolveWorkspace(destProjectId, destWorkspaceId) : undefined
    if (workspace === null) return notFound()
    // A task of a local project may work on a machine of its own.
    if (project === undefined || (workspace && isOnHost(workspace.fs)))
      return fsError('Destination is not a local project')
    return withFiles(srcProjectId, srcWorkspaceId, async fs => {
      await copyInto(workspace?.path ?? project, fs, srcPaths, asSymlink)
      return {}
    })
  },

  /**
   * Sends the window an event for every file that changes after this has resolved. `label` names the subscriber, and
   * `paths` are the folders that it shows.
   */
  async watchSetPaths(
    projectId: string,
    workspaceId: string,
    paths: string[],
    label = 'default',
  ): Promise<Result<{ supported: boolean }, FilesError>> {
    const workspace = resolveWorkspace(projectId, workspaceId)
    if (!workspace) return notFound()
    return ok({ supported: await setWatchPaths(projectId, workspaceId, workspace.fs, paths, label) })
  },

  watchStop(projectId: string, workspaceId: string, label = 'default'): Result<Record<string, never>, FilesError> {
    stopWatching(projectId, workspaceId, label)
    return ok({})
  },
})
