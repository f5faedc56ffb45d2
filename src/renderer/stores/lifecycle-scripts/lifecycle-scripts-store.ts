import { makeAutoObservable, onBecomeObserved, runInAction, when } from 'mobx'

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
  /** Stop waiting for the end of scripts that are no longer in the settings. */
  #stopWaiting: (() => void)[] = []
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

  /**
   * Call this when the settings may have changed. Unchanged scripts keep their terminals, and so does one that is
   * running, until it has ended. Otherwise nobody could stop it.
   */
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
    for (const stop of this.#stopWaiting.splice(0)) stop()
    for (const id of this.scripts.keys()) this.#remove(id)
  }

  async #load(): Promise<void> {
    const load = ++this.#latestLoad
    try {
      const [data] = await Promise.all([this.#read(), this.#running.load()])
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
    for (const data of scripts) {
      if (this.scripts.has(data.id)) continue
      const script = new LifecycleScriptStore(data, this.#projectId, this.#workspaceId, this.#running)
      this.scripts.set(data.id, script)
      script.session.connect().catch(() => {})
    }
    const listed = new Set(scripts.map(({ id }) => id))
    const others = [...this.scripts].filter(([id]) => !listed.has(id))
    this.tabOrder = [...listed, ...others.map(([id]) => id)]
    for (const stop of this.#stopWaiting.splice(0)) stop()
    this.#stopWaiting = others.map(([id, script]) =>
      when(
        () => !script.isRunning,
        () => this.#remove(id),
      ),
    )
    if (!this.activeTab) this.activeTabId = this.tabOrder[0]
  }

  #remove(id: string): void {
    this.scripts.get(id)?.dispose()
    this.scripts.delete(id)
    this.tabOrder = this.tabOrder.filter(each => each !== id)
    if (this.activeTabId === id) this.activeTabId = this.tabOrder[0]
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
