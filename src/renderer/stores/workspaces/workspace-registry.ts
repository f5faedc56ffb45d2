import { WorkspaceStore, type WorkspaceOptions, type WorkspaceTask } from './workspace-store.ts'

interface Entry {
  store: WorkspaceStore
  /** The number of tasks that use the workspace. */
  refCount: number
  isActivated: boolean
}

/** The workspaces of all live tasks. */
export class WorkspaceRegistryStore {
  readonly #entries = new Map<string, Entry>()

  /** Returns the workspace's store, which tasks in the same folder share. `options` only count for the first task. */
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

  /** Starts watching the workspace's files and changes. Called when one of its tasks is shown. */
  activate(projectId: string, workspaceId: string): void {
    const entry = this.#entries.get(makeKey(projectId, workspaceId))
    if (!entry || entry.isActivated) return
    entry.isActivated = true
    entry.store.activate()
  }

  /** Called when the scripts in the project's settings have changed. */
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
