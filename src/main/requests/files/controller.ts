import { posix } from 'node:path'

import { planEventChannel } from '#shared/events.ts'
import { isWithin } from '#shared/paths.ts'
import { err, ok, type Err, type Failure, type Result } from '#shared/result.ts'
import { createRPCController } from '#shared/rpc.ts'

import { all, db } from '../../core/db/index.ts'
import { events } from '../../core/events/index.ts'
import { filePageServer } from '../../host/file-pages/index.ts'
import { setWatchPaths, stopWatching } from '../../host/file-watches/index.ts'
import {
  alreadyExists,
  FileSystemError,
  isOnHost,
  reasonOf,
  type IFileSystem,
  type ListOptions,
  type SearchOptions,
} from '../../host/fs/index.ts'
import { taskManager } from '../../workspace/tasks/index.ts'
import { NOT_LIVE, resolveWorkspace } from '../../workspace/workspaces/index.ts'
import { copyInto, localProjectPath } from './copy-to-project.ts'

type FilesError = (Failure<'not_found'> & { entity: 'filesystem' }) | Failure<'fs_error'>

export interface ProjectWorkspaceInfo {
  workspaceId: string
  /** The workspace's folder. */
  path: string
  taskName: string
}

const notFound = (): Err<FilesError> => err({ ...NOT_LIVE, entity: 'filesystem' })
const fsError = (message: string): Err<FilesError> => err({ type: 'fs_error', message })

/** Runs `work` with the files of an open workspace. */
async function withFiles<T>(
  workspaceId: string,
  work: (fs: IFileSystem) => Promise<T>,
): Promise<Result<T, FilesError>> {
  const workspace = resolveWorkspace(workspaceId)
  if (!workspace) return notFound()
  try {
    return ok(await work(workspace.fs))
  } catch (error) {
    return fsError(describe(error))
  }
}

/** A request for the files of an open workspace. */
function request<Args extends unknown[], T>(
  run: (workspace: { fs: IFileSystem; projectId: string }, ...args: Args) => Promise<T>,
) {
  return (projectId: string, workspaceId: string, ...args: Args): Promise<Result<T, FilesError>> =>
    withFiles(workspaceId, fs => run({ fs, projectId }, ...args))
}

/** The system's own errors begin with a code and name the call: "EACCES: permission denied, mkdir '/work/a'". */
function describe(error: unknown): string {
  const reason = reasonOf(error)
  const { errno, path = '' } = error as NodeJS.ErrnoException
  if (errno === undefined) return reason
  const sentence = reason.charAt(0).toUpperCase() + reason.slice(1)
  return errno < 0 ? [sentence, path].filter(Boolean).join(': ') : `${sentence}.`
}

/** Throws if the file system does not have this optional operation. Only those of SSH hosts lack some. */
function having<K extends keyof IFileSystem>(
  fs: IFileSystem,
  operation: K,
): IFileSystem & Required<Pick<IFileSystem, K>> {
  if (!fs[operation]) throw new Error('This is not possible with files on an SSH host.')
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
  listFiles: request(({ fs }, dirPath: string, options?: ListOptions) => fs.list(dirPath, options)),

  readFile: request(({ fs }, filePath: string, maxBytes?: number) => fs.read(filePath, maxBytes)),

  writeFile: request(({ fs, projectId }, filePath: string, content: string) =>
    announceRefusal('write_blocked', projectId, filePath, fs.write(filePath, content)),
  ),

  removeFile: request(async ({ fs, projectId }, filePath: string, options?: { recursive?: boolean }) =>
    announceRefusal('remove_blocked', projectId, filePath, having(fs, 'remove').remove(filePath, options)),
  ),

  /** Makes an empty file, and the folders above it. */
  createFile: request(async ({ fs, projectId }, filePath: string) => {
    await assertFree(fs, filePath)
    await announceRefusal('write_blocked', projectId, filePath, fs.write(filePath, ''))
    return {}
  }),

  mkdir: request(async ({ fs }, dirPath: string) => {
    await assertFree(fs, dirPath)
    await fs.mkdir(dirPath, { recursive: true })
    return {}
  }),

  copyPath: request(async ({ fs }, srcPath: string, destPath: string) => {
    await assertFree(fs, destPath)
    await fs.copyPath(srcPath, destPath)
    return {}
  }),

  /** Fails when something exists at the new path. The folders above it are made, as for a new file. */
  renameFile: request(async ({ fs }, oldPath: string, newPath: string) => {
    if (isWithin(newPath, oldPath) && newPath !== oldPath) throw new Error('Nothing can be moved into itself.')
    const folder = posix.dirname(newPath)
    if (folder !== posix.dirname(oldPath) && (await fs.stat(oldPath))) await fs.mkdir(folder, { recursive: true })
    await fs.rename(oldPath, newPath)
    return {}
  }),

  readImage: request(async ({ fs }, filePath: string) => having(fs, 'readImage').readImage(filePath)),

  searchFiles: request(({ fs }, query: string, options?: SearchOptions) => fs.search(query, options)),

  statFile: request(async ({ fs }, filePath: string) => ({ entry: (await fs.stat(filePath)) ?? null })),

  fileExists: request(async ({ fs }, filePath: string) => ({ exists: await fs.exists(filePath) })),

  getProjectConfig: request(async ({ fs }) => having(fs, 'getProjectConfig').getProjectConfig()),

  saveProjectConfig: request(async ({ fs }, content: string) =>
    having(fs, 'saveProjectConfig').saveProjectConfig(content),
  ),

  importLocalPath: request(async ({ fs }, localAbsPath: string, destRelPath: string) => {
    const local = having(fs, 'importLocalPath')
    await assertFree(fs, destRelPath)
    await local.importLocalPath(localAbsPath, destRelPath)
    return {}
  }),

  saveAttachment: request(async ({ fs }, srcPath: string, subdir?: string) =>
    having(fs, 'saveAttachment').saveAttachment(srcPath, subdir),
  ),

  /** Where the embedded browser can open a file. Files of an SSH host have no such address. */
  async getPageAddress(
    projectId: string,
    workspaceId: string,
    filePath: string,
  ): Promise<Result<{ url: string }, FilesError>> {
    const workspace = resolveWorkspace(workspaceId)
    if (!workspace) return notFound()
    if (isOnHost(workspace.fs)) return fsError('Files of an SSH host cannot be opened in the browser.')
    return ok({ url: await filePageServer.getAddress(workspace.path, filePath) })
  },

  /** The open workspaces of a project's tasks. */
  listProjectWorkspaces(projectId: string): Result<ProjectWorkspaceInfo[], FilesError> {
    const open = taskManager.getActiveTaskIds(projectId).flatMap(taskId => {
      const workspaceId = taskManager.getWorkspaceId(taskId)
      const workspace = workspaceId && resolveWorkspace(workspaceId)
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
    if (!resolveWorkspace(srcWorkspaceId)) return notFound()
    const project = localProjectPath(destProjectId)
    const workspace = destWorkspaceId ? resolveWorkspace(destWorkspaceId) : undefined
    if (workspace === null) return notFound()
    // A task of a local project may work on a machine of its own.
    if (project === undefined || (workspace && isOnHost(workspace.fs)))
      return fsError('Files can only be copied to projects on this machine.')
    return withFiles(srcWorkspaceId, async fs => {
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
    const workspace = resolveWorkspace(workspaceId)
    if (!workspace) return notFound()
    return ok({ supported: await setWatchPaths(projectId, workspaceId, workspace, paths, label) })
  },

  watchStop(projectId: string, workspaceId: string, label = 'default'): Result<Record<string, never>, FilesError> {
    stopWatching(projectId, workspaceId, label)
    return ok({})
  },
})
