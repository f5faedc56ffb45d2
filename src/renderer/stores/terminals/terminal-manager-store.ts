import { makeAutoObservable, runInAction } from 'mobx'

import type { CreateTerminalParams, TerminalRecord } from '#shared/terminals.ts'

import { rpc } from '../../core/rpc/index.ts'
import { TerminalStore } from './terminal-store.ts'

/** The shells that the person has opened in a task. */
export class TerminalManagerStore {
  readonly projectId: string
  readonly taskId: string
  readonly terminals = new Map<string, TerminalStore>()
  /** Until then an empty list does not say that there is no terminal. */
  isLoaded = false

  constructor(projectId: string, taskId: string) {
    this.projectId = projectId
    this.taskId = taskId
    makeAutoObservable(this, { projectId: false, taskId: false })
  }

  async load(): Promise<void> {
    const list = await rpc.terminals.getTerminalsForTask(this.projectId, this.taskId)
    runInAction(() => {
      for (const data of list) this.terminals.set(data.id, new TerminalStore(data))
      this.isLoaded = true
    })
  }

  createTerminal(params: CreateTerminalParams): Promise<TerminalRecord> {
    return rpc.terminals.createTerminal(params)
  }

  /** With the first free name, "Terminal 2". */
  createDefaultTerminal(): Promise<TerminalRecord> {
    const { projectId, taskId } = this
    const name = nextTerminalName([...this.terminals.values()].map(({ data }) => data.name))
    return this.createTerminal({ id: crypto.randomUUID(), projectId, taskId, name })
  }

  async deleteTerminal(terminalId: string): Promise<void> {
    const { projectId, taskId } = this
    await rpc.terminals.deleteTerminal({ projectId, taskId, terminalId })
  }

  async renameTerminal(terminalId: string, name: string): Promise<void> {
    await rpc.terminals.renameTerminal(terminalId, name)
  }

  dispose(): void {
    for (const store of this.terminals.values()) store.dispose()
  }
}

export function nextTerminalName(names: string[]): string {
  const taken = new Set(names.map(name => Number(/^Terminal (\d+)$/.exec(name)?.[1])))
  let number = 1
  while (taken.has(number)) number++
  return `Terminal ${number}`
}
