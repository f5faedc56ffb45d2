import type { ReleaseMode, TaskWorkspace } from './types.ts'

/** A workspace with its beginning and its end. */
export interface WorkspaceFactoryResult {
  workspace: TaskWorkspace
  /** Starts what runs beside the tasks, and waits for none of it. */
  start: () => void
  end: (mode: ReleaseMode) => Promise<void>
}

export type WorkspaceFactory = () => Promise<WorkspaceFactoryResult>

/** Where a workspace is, whatever its id says. */
interface Place {
  projectId: string
  place: string
}

interface WorkspaceEntry extends Place {
  refCount: number
  built: Promise<WorkspaceFactoryResult>
  /** Set once it is built. */
  workspace?: TaskWorkspace
}

/** The live workspaces. Each is built for its first holder, and ends with its last. */
export class WorkspaceRegistry {
  readonly #entries = new Map<string, WorkspaceEntry>()
  readonly #ending = new Set<Place & { id: string; done: Promise<void> }>()

  /**
   * Takes a reference, which is given back with `release`. The factory runs only when nobody holds the workspace.
   * `place` says where it is, when its id alone does not.
   */
  async acquire(id: string, projectId: string, factory: WorkspaceFactory, place = id): Promise<TaskWorkspace> {
    const entry = this.#entries.get(id) ?? this.#build(id, { projectId, place }, factory)
    entry.refCount++
    const { workspace } = await entry.built
    if (this.#entries.get(id) !== entry) throw new Error('The project was closed')
    return workspace
  }

  /** Somebody works there, or still ends what ran there. */
  isHeldAt(where: Place): boolean {
    return this.findIdAt(where) !== undefined || [...this.#ending].some(ending => isSame(ending, where))
  }

  findIdAt(where: Place): string | undefined {
    return [...this.#entries].find(([, entry]) => isSame(entry, where))?.[0]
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

  #build(id: string, where: Place, factory: WorkspaceFactory): WorkspaceEntry {
    // One that is ending still uses the folder, for its tear-down script for one.
    const before = [...this.#ending].filter(ending => ending.id === id || isSame(ending, where))
    const isFree = Promise.allSettled(before.map(({ done }) => done))
    const entry: WorkspaceEntry = { ...where, refCount: 0, built: isFree.then(factory) }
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

function isSame(one: Place, other: Place): boolean {
  return one.projectId === other.projectId && one.place === other.place
}
