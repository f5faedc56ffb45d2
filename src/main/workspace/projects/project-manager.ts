import type { BootstrapStatus, LifecycleError } from '#shared/lifecycle.ts'
import type { Project } from '#shared/projects.ts'
import { err, ok, type Result } from '#shared/result.ts'

import { HookBus } from '../../core/hooks/index.ts'
import { log } from '../../core/log/index.ts'
import { Places } from '../../core/turns/index.ts'
import { sshConnectionManager } from '../../host/ssh/index.ts'
import { conversationEvents } from '../conversations/index.ts'
import { LifecycleMap, RequestQueue, TimeoutSignal, toLifecycleError, withTimeout } from '../lifecycle/index.ts'
import { sessionRemovals, taskManager, taskRemovals } from '../tasks/index.ts'
import { workspaceRegistry } from '../workspaces/index.ts'
import { createProvider } from './open-project.ts'
import type { ProjectProvider } from './project-provider.ts'

const LOCAL_PROVIDER_TIMEOUT_MS = 20_000
const SSH_PROVIDER_TIMEOUT_MS = 60_000
const TEARDOWN_PROVIDER_TIMEOUT_MS = 60_000
/** A busy machine can need longer than the limit, but not several times in a row. */
const MAX_TRIES = 3
/** More at once would only slow each other down, and all of them would run out of time. */
const places = new Places(4)

interface ProjectManagerHooks {
  projectOpened: (projectId: string, project: ProjectProvider) => unknown
  projectClosed: (projectId: string) => unknown
}

/** The open projects. Requests for one project are processed in order. */
export class ProjectManager {
  readonly #hooks = new HookBus<ProjectManagerHooks>('ProjectManager')
  readonly #requests = new RequestQueue()
  readonly #projects = new LifecycleMap<ProjectProvider, LifecycleError, LifecycleError>({
    postProvision: (projectId, project) => {
      this.#hooks._emit('projectOpened', projectId, project)
      // Removals that were interrupted when the program ended or the project was closed.
      void taskRemovals.carryOut(project)
      void sessionRemovals.carryOut(project)
    },
    postTeardown: projectId => this.#hooks._emit('projectClosed', projectId),
  })
  /** Aborted when a project is closed, even before it has opened. */
  readonly #wanted = new Map<string, AbortController>()

  /**
   * When a host is reachable again, its projects end programs that should not run there, and fetch from their remotes.
   */
  initialize(): void {
    sshConnectionManager.onConnected(connectionId => {
      for (const projectId of this.#projects.keys()) {
        const project = this.#projects.get(projectId)
        const machine = project?.defaultWorkspaceType
        if (!project || machine?.kind !== 'ssh' || machine.connectionId !== connectionId) continue
        void taskRemovals.endPrograms(project)
        void sessionRemovals.carryOut(project)
        void project.fetch()
      }
    })
    conversationEvents.on('conversation:deleted', (id, projectId, taskId) => this.endSession(projectId, taskId, id))
  }

  /** Ends the program of a deleted conversation or terminal, now or when its machine can be reached. */
  endSession(projectId: string, taskId: string, id: string): void {
    sessionRemovals.remember(projectId, taskId, id)
    const project = this.#projects.get(projectId)
    if (project) void sessionRemovals.carryOut(project)
  }

  on<K extends keyof ProjectManagerHooks>(name: K, handler: ProjectManagerHooks[K]): () => void {
    return this.#hooks.on(name, handler)
  }

  openProject(project: Project): Promise<Result<ProjectProvider, LifecycleError>> {
    const wanted = this.#wanted.get(project.id) ?? new AbortController()
    this.#wanted.set(project.id, wanted)
    return this.#requests.run(project.id, 'open', () =>
      this.#projects.provision(project.id, async () => {
        try {
          return ok(await openInTime(project, wanted.signal))
        } catch (error) {
          const reason = toLifecycleError(error)
          log.error('ProjectManager: error during project initialization', { projectId: project.id, ...reason })
          return err(reason)
        }
      }),
    )
  }

  /**
   * Ends the project's tasks, or leaves those running that were started in tmux. The project is closed even if that
   * fails.
   */
  closeProject(projectId: string): Promise<Result<undefined, LifecycleError>> {
    // Aborts an opening that is under way, since a dead host would delay this.
    this.#wanted.get(projectId)?.abort(new Error('The project was closed while it was opening'))
    this.#wanted.delete(projectId)
    places.hurry(projectId)
    return this.#requests.run(projectId, 'close', async () => {
      const result = await this.#projects.teardown(projectId, async project => {
        try {
          await this.#close(project)
          return ok()
        } catch (error) {
          const reason = toLifecycleError(error)
          log.error('ProjectManager: error during project teardown', { projectId, ...reason })
          return err(reason)
        }
      })
      return result ?? ok()
    })
  }

  /** Lets the project open without waiting for others. */
  hurry(projectId: string): void {
    places.hurry(projectId)
  }

  getProject(projectId: string): ProjectProvider | undefined {
    return this.#projects.get(projectId)
  }

  getProjectBootstrapStatus(projectId: string): BootstrapStatus {
    return this.#projects.bootstrapStatus(projectId, error => error.message)
  }

  /** Closes all projects, also those that are still opening. */
  async dispose(): Promise<void> {
    await Promise.all([...this.#wanted.keys()].map(projectId => this.closeProject(projectId)))
  }

  async #close(project: ProjectProvider): Promise<void> {
    const { projectId } = project
    project.dispose()
    try {
      await withTimeout(taskManager.teardownAllForProject(projectId, 'detach'), TEARDOWN_PROVIDER_TIMEOUT_MS)
    } finally {
      // No workspace is left, unless a task could not be ended. Not awaited, since the project may be opened again
      // right after this.
      workspaceRegistry.releaseAllForProject(projectId, 'detach').catch((error: unknown) => {
        log.warn('ProjectManager: failed to end a workspace', { projectId, error: String(error) })
      })
    }
  }
}

async function openInTime(project: Project, wanted: AbortSignal): Promise<ProjectProvider> {
  // The time of a project on a host goes by with waiting for the host, which keeps no other project from opening.
  if (project.type === 'ssh') return openWithin(SSH_PROVIDER_TIMEOUT_MS, project, wanted)
  for (let tries = 1; ; tries++) {
    try {
      return await places.run(project.id, () => openWithin(LOCAL_PROVIDER_TIMEOUT_MS, project, wanted))
    } catch (error) {
      if (!(error instanceof TimeoutSignal) || tries === MAX_TRIES) throw error
      log.warn('ProjectManager: opening a project takes long, and is tried again', { projectId: project.id })
    }
  }
}

async function openWithin(limit: number, project: Project, wanted: AbortSignal): Promise<ProjectProvider> {
  wanted.throwIfAborted()
  const opening = createProvider(project)
  const closed = new Promise<never>((_, reject) => wanted.addEventListener('abort', () => reject(wanted.reason)))
  try {
    return await withTimeout(Promise.race([opening, closed]), limit)
  } catch (error) {
    opening.then(
      late => late.dispose(),
      () => undefined,
    )
    throw error
  }
}

export const projectManager = new ProjectManager()
