import { makeAutoObservable, observable, onBecomeObserved, runInAction } from 'mobx'

import type { CreateTerminalParams, TerminalRecord } from '#shared/terminals.ts'

import { log } from '../../core/log/index.ts'
import { rpc } from '../../core/rpc/index.ts'
import { toastFailure } from '../../core/toast/index.ts'
import { getTerminalsPaneSize } from './pane-sizing.tsx'
import { TerminalStore } from './terminal-store.ts'

/** The shells that the person has opened in a live task. */
export class TerminalManagerStore {
  readonly projectId: string
  readonly taskId: string
  readonly terminals = observable.map<string, TerminalStore>({}, { deep: false })
  /** While false, an empty list does not mean that there are no terminals. */
  isLoaded = false
  #loading: Promise<void> | undefined
  #isDisposed = false
  /** Pending creations by the terminal's id. A terminal can be deleted only after it was created. */
  readonly #creating = new Map<string, Promise<unknown>>()

  /** The list is loaded when it is first observed. */
  constructor(projectId: string, taskId: string) {
    this.projectId = projectId
    this.taskId = taskId
    makeAutoObservable(this, { projectId: false, taskId: false, terminals: false })
    onBecomeObserved(this.terminals, () => queueMicrotask(() => void this.load().catch(() => {})))
  }

  /** Loads the list once. After a failure, the next call tries again. */
  load(): Promise<void> {
    this.#loading ??= rpc.terminals.getTerminalsForTask(this.projectId, this.taskId).then(
      list =>
        runInAction(() => {
          for (const data of list) if (!this.terminals.has(data.id)) this.#add(data)
          this.isLoaded = true
        }),
      (error: unknown) => {
        this.#loading = undefined
        throw error
      },
    )
    return this.#loading
  }

  /** Adds the terminal at once. If its shell can't start, the terminal is removed and an error is shown. */
  async createTerminal(params: CreateTerminalParams): Promise<TerminalRecord> {
    const { id, projectId, taskId, name } = params
    // Added before the request, so that it misses no output of the session.
    const store = this.#add({ id, projectId, taskId, name })
    const request = rpc.terminals.createTerminal(params)
    const settled = request.catch(() => {}).finally(() => this.#creating.delete(id))
    this.#creating.set(id, settled)
    try {
      const record = await request
      if (this.terminals.get(id) === store) runInAction(() => Object.assign(store.data, record))
      return record
    } catch (error) {
      toastFailure('Failed to open a terminal', error)
      store.dispose()
      if (this.terminals.get(id) === store) runInAction(() => this.terminals.delete(id))
      rpc.terminals.deleteTerminal({ projectId, taskId, terminalId: id }).catch((cause: unknown) => {
        log.warn('Failed to remove a terminal that could not be started:', cause)
      })
      throw error
    }
  }

  /** Creates a terminal with the first unused name, such as "Terminal 2". */
  createDefaultTerminal(id: string): Promise<TerminalRecord> {
    const { projectId, taskId } = this
    const name = nextTerminalName([...this.terminals.values()].map(({ data }) => data.name))
    const initialSize = getTerminalsPaneSize()
    return this.createTerminal({ id, projectId, taskId, name, initialSize })
  }

  async deleteTerminal(terminalId: string): Promise<void> {
    const store = this.terminals.get(terminalId)
    if (!store) return
    this.terminals.delete(terminalId)
    const { projectId, taskId } = this
    try {
      await this.#creating.get(terminalId)
      await rpc.terminals.deleteTerminal({ projectId, taskId, terminalId })
      store.dispose()
    } catch (error) {
      runInAction(() => this.terminals.set(terminalId, store))
      toastFailure('Failed to close the terminal', error)
      throw error
    }
  }

  async renameTerminal(terminalId: string, name: string): Promise<void> {
    const data = this.terminals.get(terminalId)?.data
    if (!data) return
    const before = data.name
    data.name = name
    try {
      await rpc.terminals.renameTerminal(terminalId, name)
    } catch (error) {
      runInAction(() => {
        data.name = before
      })
      toastFailure('Failed to rename the terminal', error)
      throw error
    }
  }

  /** Does not stop the shells. */
  dispose(): void {
    this.#isDisposed = true
    for (const store of this.terminals.values()) store.dispose()
  }

  #add(data: TerminalStore['data']): TerminalStore {
    const store = new TerminalStore(data)
    this.terminals.set(data.id, store)
    if (!this.#isDisposed) store.session.connect().catch(() => {})
    return store
  }
}

/** Returns "Terminal" with the first unused number. */
export function nextTerminalName(names: string[]): string {
  const taken = new Set(names.map(name => Number(/^Terminal (\d+)$/.exec(name)?.[1])))
  let number = 1
  while (taken.has(number)) number++
  return `Terminal ${number}`
}
