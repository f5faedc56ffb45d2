import { makeAutoObservable, onBecomeObserved, runInAction } from 'mobx'

import type { ProjectSettings } from '#shared/project-settings.ts'
import { createScriptTerminalId } from '#shared/script-terminal-id.ts'

import { rpc } from '../../core/rpc/index.ts'
import { setNextTabActive, setPreviousTabActive, setTabActive, setTabActiveIndex } from '../tabs/index.ts'
import { LifecycleScriptStore, type ScriptData } from './lifecycle-script-store.ts'

/** The scripts of one workspace as a row of tabs, which the person can neither open, move nor close. */
export class LifecycleScriptsStore {
  readonly scripts = new Map<string, LifecycleScriptStore>()
  tabOrder: string[] = []
  activeTabId: string | undefined = undefined
  readonly #projectId: string
  readonly #workspaceId: string
  /** The load whose list counts: the latest. */
  #loading: Promise<void> | undefined

  constructor(projectId: string, workspaceId: string) {
    this.#projectId = projectId
    this.#workspaceId = workspaceId
    makeAutoObservable(this)
    onBecomeObserved(this, 'tabOrder', () => queueMicrotask(() => void this.load()))
  }

  get tabs(): LifecycleScriptStore[] {
    return this.tabOrder.flatMap(id => this.scripts.get(id) ?? [])
  }

  get activeTab(): LifecycleScriptStore | undefined {
    return this.activeTabId === undefined ? undefined : this.scripts.get(this.activeTabId)
  }

  /** Does nothing when the list is loaded or on its way. */
  load(): Promise<void> {
    this.#loading ??= this.#read()
    return this.#loading
  }

  /** The settings have changed. */
  async reload(): Promise<void> {
    this.#loading = undefined
    await this.load()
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

  // The keys for tabs work on any row of tabs, and do nothing on this one.
  closeActiveTab(): void {}
  addTab(): void {}
  removeTab(_id: string): void {}
  reorderTabs(_from: number, _to: number): void {}

  /** For good. */
  dispose(): void {
    this.#loading = Promise.resolve()
    this.#show([])
  }

  async #read(): Promise<void> {
    const [projectId, scopeId] = [this.#projectId, this.#workspaceId]
    const scripts = listScripts(await rpc.tasks.getWorkspaceSettings(projectId, scopeId))
    const data = await Promise.all(
      scripts.map(async script => {
        const type = script.type === 'custom' ? script.label : script.type
        return { ...script, id: await createScriptTerminalId({ projectId, scopeId, type, script: script.command }) }
      }),
    )
    runInAction(() => this.#show(data.map(each => new LifecycleScriptStore(each, projectId, scopeId))))
  }

  #show(scripts: LifecycleScriptStore[]): void {
    for (const script of this.scripts.values()) script.dispose()
    this.scripts.clear()
    for (const script of scripts) this.scripts.set(script.data.id, script)
    this.tabOrder = [...this.scripts.keys()]
    this.activeTabId = this.tabOrder[0]
  }
}

/** What the project's settings name, without the ids that need some time. */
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
