import type { ReleaseMode, TaskWorkspace } from './types.ts'

/** A workspace with the functions that start and end it. */
export interface WorkspaceFactoryResult {
  workspace: TaskWorkspace
  /** Starts the scripts and services of the workspace without waiting for them. */
  start: () => void
  end: (mode: ReleaseMode) => Promise<void>
}

export type WorkspaceFactory = () => Promise<WorkspaceFactoryResult>

interface WorkspaceEntry {
  projectId: string
  /** The folder with all links resolved. For a task's own machine also the machine's address. */
  place: string
  refCount: number
  built: Promise<WorkspaceFactoryResult>
  /** Set once it is built. */
  workspace?: TaskWorkspace
}

/** The live workspaces. Each is built for its first user, and ends with its last one. */
export class WorkspaceRegistry {
  readonly #entries = new Map<string, WorkspaceEntry>()
  readonly #ending = new Set<Pick<WorkspaceEntry, 'projectId' | 'place'> & { id: string; done: Promise<void> }>()

  /**
   * Takes a reference, which has to be given back with `release`. The factory is called only if the workspace is not in
   * use. `place` tells where it is, if the id alone does not.
   */
  async acquire(id: string, projectId: string, factory: WorkspaceFactory, place = id): Promise<TaskWorkspace> {
    const entry = this.#entries.get(id) ?? this.#build(id, projectId, place, factory)
    entry.refCount++
    const { workspace } = await entry.built
    if (this.#entries.get(id) !== entry) throw new Error('The project was closed')
    return workspace
  }

  /** All folders that are in use by any project, or in which programs are still being ended. */
  getPlaces(): string[] {
    return [...this.#entries.values(), ...this.#ending].map(({ place }) => place)
  }

  /** Whether the id is currently used for another place. */
  isTaken(id: string, projectId: string, place: string): boolean {
    const entry = this.#entries.get(id)
    return entry !== undefined && (entry.projectId !== projectId || entry.place !== place)
  }

  /** Does nothing for a workspace that has already ended with its project. */
  async release(workspace: TaskWorkspace, mode: ReleaseMode = 'terminate'): Promise<void> {
    const entry = this.#entries.get(workspace.id)
    if (entry?.workspace !== workspace) return
    entry.refCount--
    if (entry.refCount === 0) await this.#end(workspace.id, entry, mode)
  }

  get(id: string): TaskWorkspace | undefined {
    return this.#entries.get(id)?.workspace
  }

  /** Ends all workspaces of a project, even if they are in use. */
  async releaseAllForProject(projectId: string, mode: ReleaseMode): Promise<void> {
    for (const [id, entry] of this.#entries) {
      if (entry.projectId === projectId) void this.#end(id, entry, mode).catch(() => {})
    }
    const ending = [...this.#ending].filter(item => item.projectId === projectId)
    await Promise.all(ending.map(({ done }) => done))
  }

  #build(id: string, projectId: string, place: string, factory: WorkspaceFactory): WorkspaceEntry {
    // A workspace that is ending still uses the folder, for example for its tear-down script.
    const before = [...this.#ending].filter(ending => ending.id === id || ending.place === place)
    const isFree = Promise.allSettled(before.map(({ done }) => done))
    const entry: WorkspaceEntry = { projectId, place, refCount: 0, built: isFree.then(factory) }
    this.#entries.set(id, entry)
    void this.#register(id, entry)
    return entry
  }

  async #register(id: string, entry: WorkspaceEntry): Promise<void> {
    try {
      const { workspace, start } = await entry.built
      if (this.#entries.get(id) !== entry) return
      entry.workspace = workspace
      start()
    } catch {
      // The callers of `acquire` get the error.
      if (this.#entries.get(id) === entry) this.#entries.delete(id)
    }
  }

  #end(id: string, { projectId, place, built }: WorkspaceEntry, mode: ReleaseMode): Promise<void> {
    this.#entries.delete(id)
    const done = built
      .then(
        ({ end }) => end(mode),
        () => undefined,
      )
      .finally(() => this.#ending.delete(ending))
    const ending = { id, projectId, place, done }
    this.#ending.add(ending)
    return done
  }
}
