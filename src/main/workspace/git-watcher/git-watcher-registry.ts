import {
  gitRefChangedChannel,
  gitWorkspaceChangedChannel,
  type GitRefChange,
  type GitWorkspaceChange,
} from '#shared/events.ts'

import type { events } from '../../core/events/index.ts'
import { HookBus } from '../../core/hooks/index.ts'
import { log } from '../../core/log/index.ts'
import { watchTrackedFolders } from '../../host/file-watches/index.ts'
import { watchFolder, type FolderWatch } from '../../host/fs/index.ts'
import { forgetRemotes, type Tips } from '../git/index.ts'
import type { ProjectManager } from '../projects/index.ts'
import type { TaskManager } from '../tasks/index.ts'
import { findGitFolder } from './git-folder.ts'
import { isTelling, readRefChanges, readWorkspaceChanges } from './read-changes.ts'

interface GitWatcherHooks {
  'ref:changed': (change: GitRefChange) => unknown
  'workspace:changed': (change: GitWorkspaceChange) => unknown
}

interface Surroundings {
  events: Pick<typeof events, 'emit'>
  projectManager: Pick<ProjectManager, 'on'>
  taskManager: { hooks: Pick<TaskManager['hooks'], 'on'> }
}

/** The state of a working copy, by which changes are detected. */
export interface GitState extends Tips {
  branch: string | null
}

interface WatchedProject {
  watch?: FolderWatch
  /** Some changes are not reported, mostly because the system allows no more watches. */
  isIncomplete?: boolean
  /** The workspaces of live tasks. Several tasks may share one. */
  workspaces: Map<string, { gitDir: string; taskIds: Set<string> }>
}

/** Reports changes in the repositories of open projects on this machine, whoever makes them. */
export class GitWatcherRegistry {
  readonly #hooks = new HookBus<GitWatcherHooks>('GitWatcherRegistry')
  readonly #projects = new Map<string, WatchedProject>()
  /** The last known states of workspaces that are not watched, by project. */
  readonly #seen = new Map<string, Map<string, GitState>>()
  readonly #surroundings: Surroundings

  constructor(surroundings: Surroundings) {
    this.#surroundings = surroundings
  }

  initialize(): void {
    const { events, projectManager, taskManager } = this.#surroundings
    this.#hooks.on('ref:changed', change => events.emit(gitRefChangedChannel, change))
    this.#hooks.on('workspace:changed', change => events.emit(gitWorkspaceChangedChannel, change))
    projectManager.on('projectOpened', async (projectId, { type, repoPath }) => {
      if (type === 'local') await this.#startWatching(projectId, repoPath)
    })
    projectManager.on('projectClosed', projectId => this.#stopWatching(projectId))
    taskManager.hooks.on('task:provisioned', ({ projectId, taskId, workspaceId, worktreeGitDir: gitDir }) => {
      const workspaces = this.#projects.get(projectId)?.workspaces
      if (!workspaces || gitDir === undefined) return
      const others = workspaces.get(workspaceId)?.taskIds ?? []
      workspaces.set(workspaceId, { gitDir, taskIds: new Set([...others, taskId]) })
    })
    taskManager.hooks.on('task:torn-down', ({ projectId, taskId, workspaceId }) => {
      const workspaces = this.#projects.get(projectId)?.workspaces
      const taskIds = workspaces?.get(workspaceId)?.taskIds
      taskIds?.delete(taskId)
      if (taskIds?.size === 0) workspaces?.delete(workspaceId)
    })
  }

  on<K extends keyof GitWatcherHooks>(name: K, handler: GitWatcherHooks[K]): () => void {
    return this.#hooks.on(name, handler)
  }

  /** False for a folder on a host, and when the system allows no more watches. */
  isWatched(projectId: string, workspaceId: string): boolean {
    const project = this.#projects.get(projectId)
    return project !== undefined && !project.isIncomplete && project.workspaces.has(workspaceId)
  }

  /**
   * Reports what has changed since the last call in a working copy that is not watched. `ownRepository` says that its
   * branches are not the project's.
   */
  compare(projectId: string, workspaceId: string, state: GitState, ownRepository: boolean): void {
    const seen = this.#seen.get(projectId) ?? new Map<string, GitState>()
    const before = seen.get(workspaceId)
    this.#seen.set(projectId, seen.set(workspaceId, state))
    if (!before) return
    // The same file names as a watcher would report.
    const files = new Set<string>()
    if (state.staged !== before.staged) files.add('index')
    if (state.branch !== before.branch) files.add('HEAD')
    if (state.head !== before.head)
      files.add('logs/HEAD').add(state.branch === null ? 'HEAD' : `refs/heads/${state.branch}`)
    if (state.upstream !== before.upstream) files.add(state.upstreamRef)
    this.#tellWorkspace(projectId, workspaceId, readWorkspaceChanges(files, ''))
    for (const change of readRefChanges(files, '')) {
      this.#hooks._emit('ref:changed', { projectId, ...(ownRepository && { workspaceId }), ...change })
    }
  }

  /** Reports that git's settings were changed here, since nothing watches them on a host. */
  noteConfigChange(projectId: string): void {
    this.#hooks._emit('ref:changed', { projectId, kind: 'config' })
  }

  dispose(): void {
    for (const projectId of this.#projects.keys()) this.#stopWatching(projectId)
    this.#seen.clear()
  }

  /** Starts at once, since the window reads the repository as soon as it knows that the project is open. */
  async #startWatching(projectId: string, repoPath: string): Promise<void> {
    const project: WatchedProject = { workspaces: new Map() }
    this.#projects.set(projectId, project)
    const fail = (error: unknown) => {
      project.isIncomplete = true
      log.warn('GitWatcherRegistry: changes in a repository may be missed', { projectId, error: String(error) })
    }
    try {
      const { folder, ownGitDir } = findGitFolder(repoPath)
      project.watch = watchFolder(folder, {
        isNeedless: path => !isTelling(path),
        onError: fail,
        onChanges: changes => {
          if (changes.some(({ type }) => type === 'missed')) {
            this.#tell(projectId, project, everyFile(project, ownGitDir), ownGitDir)
            return
          }
          // Git first writes each file to a lock file beside it. No branch name can end with ".lock".
          const files = changes.filter(({ path, entryType }) => entryType === 'file' && !path.endsWith('.lock'))
          this.#tell(projectId, project, new Set(files.map(({ path }) => path)), ownGitDir)
        },
      })
      await project.watch.ready
    } catch (error) {
      fail(error)
    }
  }

  #stopWatching(projectId: string): void {
    this.#projects.get(projectId)?.watch?.close()
    this.#projects.delete(projectId)
    this.#seen.delete(projectId)
  }

  #tell(projectId: string, { workspaces }: WatchedProject, files: ReadonlySet<string>, ownGitDir: string): void {
    for (const [workspaceId, { gitDir }] of workspaces) {
      this.#tellWorkspace(projectId, workspaceId, readWorkspaceChanges(files, gitDir))
    }
    for (const change of readRefChanges(files, ownGitDir)) {
      if (change.kind === 'config') forgetRemotes()
      this.#hooks._emit('ref:changed', { projectId, ...change })
    }
  }

  #tellWorkspace(projectId: string, workspaceId: string, kinds: GitWorkspaceChange['kind'][]): void {
    // Before the window asks for the folder of a new file, so that it misses no later change there.
    if (kinds.length > 0) watchTrackedFolders(projectId, workspaceId)
    for (const kind of kinds) this.#hooks._emit('workspace:changed', { projectId, workspaceId, kind })
  }
}

/** The files by which all changes in a repository and its open working copies are noticed. */
function everyFile({ workspaces }: WatchedProject, ownGitDir: string): Set<string> {
  const gitDirs = [ownGitDir, ...[...workspaces.values()].map(({ gitDir }) => gitDir)]
  const own = gitDirs.flatMap(gitDir => ['index', 'HEAD'].map(name => (gitDir ? `${gitDir}/${name}` : name)))
  return new Set(['packed-refs', 'config', ...own])
}
