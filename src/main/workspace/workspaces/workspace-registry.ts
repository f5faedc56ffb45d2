import type { ReleaseMode, TaskWorkspace } from './types.ts'

/** A workspace with its beginning and its end. */
export interface WorkspaceFactoryResult {
  workspace: TaskWorkspace
  /** Starts what runs beside the tasks, and waits for none of it. */
  start: () => void
  end: (mode: ReleaseMode) => Promise<void>
}

export type WorkspaceFactory = () => Promise<WorkspaceFactoryResult>

interface WorkspaceEntry {
  projectId: string
  /** Its folder with all links resolved; for a machine of its own, the machine's address too. */
  place: string
  refCount: number
  built: Promise<WorkspaceFactoryResult>
  /** Set once it is built. */
  workspace?: TaskWorkspace
}

/** The live workspaces. Each is built for its first holder, and ends with its last. */
export class WorkspaceRegistry {
  readonly #entries = new Map<string, WorkspaceEntry>()
  readonly #ending = new Set<Pick<WorkspaceEntry, 'projectId' | 'place'> & { id: string; done: Promise<void> }>()

  /**
   * Takes a reference, which is given back with `release`. The factory runs only when nobody holds the workspace.
   * `place` says where it is, when its id alone does not.
   */
  async acquire(id: string, projectId: string, factory: WorkspaceFactory, place = id): Promise<TaskWorkspace> {
    const entry = this.#entries.get(id) ?? this.#build(id, projectId, place, factory)
    entry.refCount++
    const { workspace } = await entry.built
    if (this.#entries.get(id) !== entry) throw new Error('The project was closed')
    return workspace
  }

  /** Where somebody works, for whatever project, or still ends what ran there. */
  getPlaces(): string[] {
    return [...this.#entries.values(), ...this.#ending].map(({ place }) => place)
  }

  /** The id stands for another place at the moment. */
  isTaken(id: string, projectId: string, place: string): boolean {
    const entry = this.#entries.get(id)
    return entry !== undefined && (entry.projectId !== projectId || entry.place !== place)
  }

  /** Does nothing for a workspace that has ended with its project. */
  async release(workspace: TaskWorkspace, mode: ReleaseMode = 'terminate'): Promise<void> {
    const entry = this.#entries.get(workspace.id)
    if (entry?.workspace !== workspace) return
    entry.refCount--
    if (entry.refCount === 0) await this.#end(workspace.id, entry, mode)
  }

  get(id: string): TaskWorkspace | undefined {
    return this.#entries.get(id)?.workspace
  }

  /** Ends all that the project has, whoever holds them. */
  async releaseAllForProject(projectId: string, mode: ReleaseMode): Promise<void> {
    for (const [id, entry] of this.#entries) {
      if (entry.projectId === projectId) void this.#end(id, entry, mode).catch(() => {})
    }
    const ending = [...this.#ending].filter(item => item.projectId === projectId)
    await Promise.all(ending.map(({ done }) => done))
  }

  #build(id: string, projectId: string, place: string, factory: WorkspaceFactory): WorkspaceEntry {
    // One that is ending still uses the folder, for its tear-down script for one.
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
      // Whoever asked for it is told.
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
