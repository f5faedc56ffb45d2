import { makeAutoObservable, onBecomeObserved, runInAction } from 'mobx'

import type { ProjectSettings } from '#shared/project-settings.ts'
import { createScriptTerminalId } from '#shared/script-terminal-id.ts'

import { log } from '../../core/log/index.ts'
import { rpc } from '../../core/rpc/index.ts'
import { setNextTabActive, setPreviousTabActive, setTabActive, setTabActiveIndex } from '../tabs/index.ts'
import { LifecycleScriptStore, type ScriptData } from './lifecycle-script-store.ts'
import { RunningScripts } from './running-scripts.ts'

/** The scripts of one workspace as a strip of tabs. The person can't open, move or close them. */
export class LifecycleScriptsStore {
  readonly scripts = new Map<string, LifecycleScriptStore>()
  tabOrder: string[] = []
  activeTabId: string | undefined = undefined
  readonly #projectId: string
  readonly #workspaceId: string
  readonly #running: RunningScripts
  /** Undefined when the next call must load. */
  #loading: Promise<void> | undefined
  /** Number of the latest load. Results of earlier ones are ignored. */
  #latestLoad = 0

  constructor(projectId: string, workspaceId: string) {
    this.#projectId = projectId
    this.#workspaceId = workspaceId
    this.#running = new RunningScripts(() => rpc.terminals.getRunningScripts({ projectId, workspaceId }))
    makeAutoObservable(this)
    onBecomeObserved(this, 'tabOrder', () => queueMicrotask(() => void this.load()))
  }

  get tabs(): LifecycleScriptStore[] {
    return this.tabOrder.flatMap(id => this.scripts.get(id) ?? [])
  }

  get activeTab(): LifecycleScriptStore | undefined {
    return this.activeTabId === undefined ? undefined : this.scripts.get(this.activeTabId)
  }

  /** Loads the list once. */
  load(): Promise<void> {
    this.#loading ??= this.#load()
    return this.#loading
  }

  /** Call this when the settings have changed. Unchanged scripts keep their terminals. */
  reload(): Promise<void> {
    this.#loading = undefined
    return this.load()
  }

  setActiveTab(id: string): void {
    setTabActive(this, id)
  }

  setNextTabActive(): void {
    setNextTabActive(this)
  }

  setPreviousTabActive(): void {
    setPreviousTabActive(this)
  }

  setTabActiveIndex(index: number): void {
    setTabActiveIndex(this, index)
  }

  // Required by the keyboard shortcuts for tabs. They do nothing here.
  closeActiveTab(): void {}
  removeTab(_id: string): void {}
  reorderTabs(_from: number, _to: number): void {}

  /** Removes all scripts. The store can't be used again. */
  dispose(): void {
    this.#latestLoad++
    this.#loading = Promise.resolve()
    this.#show([])
  }

  async #load(): Promise<void> {
    const load = ++this.#latestLoad
    try {
      const data = await this.#read()
      if (load !== this.#latestLoad) return
      runInAction(() => this.#show(data))
    } catch (error) {
      log.warn('Failed to load the scripts of a workspace:', error)
      if (load === this.#latestLoad) this.#loading = undefined
    }
  }

  async #read(): Promise<ScriptData[]> {
    const [projectId, scopeId] = [this.#projectId, this.#workspaceId]
    const scripts = listScripts(await rpc.tasks.getWorkspaceSettings(projectId, scopeId))
    return Promise.all(
      scripts.map(async script => {
        const type = script.type === 'custom' ? script.label : script.type
        return { ...script, id: await createScriptTerminalId({ projectId, scopeId, type, script: script.command }) }
      }),
    )
  }

  #show(scripts: ScriptData[]): void {
    const ids = new Set(scripts.map(({ id }) => id))
    for (const [id, script] of this.scripts) {
      if (ids.has(id)) continue
      script.dispose()
      this.scripts.delete(id)
    }
    for (const data of scripts) {
      if (this.scripts.has(data.id)) continue
      const script = new LifecycleScriptStore(data, this.#projectId, this.#workspaceId, this.#running)
      this.scripts.set(data.id, script)
      script.session.connect().catch(() => {})
    }
    this.tabOrder = [...ids]
    if (!this.activeTab) this.activeTabId = this.tabOrder[0]
  }
}

/** Lists the scripts of the project's settings. Their ids are added later, because hashing is asynchronous. */
function listScripts({ scripts = {}, customScripts = [] }: ProjectSettings): Omit<ScriptData, 'id'>[] {
  const named = [
    { type: 'setup', label: 'Setup', command: scripts.setup },
    { type: 'run', label: 'Run', command: scripts.run },
    { type: 'teardown', label: 'Teardown', command: scripts.teardown },
  ] as const
  return [
    ...named.flatMap(({ command, ...script }) => (command ? { ...script, command } : [])),
    ...customScripts.map(({ name, command }) => ({ type: 'custom' as const, label: name, command })),
  ]
}
