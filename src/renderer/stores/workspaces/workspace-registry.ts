import { WorkspaceStore, type WorkspaceOptions, type WorkspaceTask } from './workspace-store.ts'

interface Entry {
  store: WorkspaceStore
  /** One for each task that holds it. */
  refCount: number
  isActivated: boolean
}

/** The workspaces in which live tasks work. */
export class WorkspaceRegistryStore {
  readonly #entries = new Map<string, Entry>()

  /** Tasks in one folder share a store. It is the first that says how that is made. */
  acquire(projectId: string, workspaceId: string, task: WorkspaceTask, options: WorkspaceOptions): WorkspaceStore {
    const key = makeKey(projectId, workspaceId)
    const entry = this.#entries.get(key)
    if (entry) {
      entry.refCount++
      entry.store.addTask(task)
      return entry.store
    }
    const store = new WorkspaceStore(projectId, workspaceId, task, options)
    this.#entries.set(key, { store, refCount: 1, isActivated: false })
    return store
  }

  /** Somebody looks at one of its tasks: from now on its files and changes are followed. */
  activate(projectId: string, workspaceId: string): void {
    const entry = this.#entries.get(makeKey(projectId, workspaceId))
    if (!entry || entry.isActivated) return
    entry.isActivated = true
    entry.store.activate()
  }

  /** The project's settings name other scripts than before. */
  reloadLifecycleScripts(projectId: string): void {
    for (const [key, { store }] of this.#entries) {
      if (key.startsWith(makeKey(projectId, ''))) void store.lifecycleScripts.reload()
    }
  }

  release(projectId: string, workspaceId: string, task: WorkspaceTask): void {
    const key = makeKey(projectId, workspaceId)
    const entry = this.#entries.get(key)
    if (!entry) return
    entry.store.removeTask(task)
    entry.refCount--
    if (entry.refCount > 0) return
    this.#entries.delete(key)
    entry.store.dispose()
  }
}

function makeKey(projectId: string, workspaceId: string): string {
  return `${projectId}::${workspaceId}`
}

export const workspaceRegistry = new WorkspaceRegistryStore()
