import { makeAutoObservable, observableShallow } from 'mobx'

import type { ShortcutKey } from '../shortcuts/index.ts'

/** The higher, the nearer to what the person is doing: of two commands with one shortcut, the nearer one runs. */
const SCOPE_LEVELS = { app: 0, project: 1, task: 2, 'task-sub': 3 }
export type CommandScope = keyof typeof SCOPE_LEVELS

/** What a shortcut or the command palette can start. */
export interface Command {
  /** Such as `task.tabNext`, with the scope in front. */
  id: string
  label: string
  /** One sentence. */
  description: string
  /** The shortcut that runs it. */
  shortcutKey?: ShortcutKey
  group: string
  /** False hides the command and lets one further out answer its shortcut. */
  enabled?: boolean
  execute: () => void
}

export interface CommandProvider {
  scopeId: CommandScope
  /** The commands as they are now, in the order in which they are shown. Follows whatever stores it reads. */
  getCommands: () => Command[]
}

class CommandRegistry {
  readonly scopes = new Map<CommandScope, CommandProvider>()

  constructor() {
    makeAutoObservable(this, { scopes: observableShallow, dispatch: false })
  }

  register(provider: CommandProvider): void {
    this.scopes.set(provider.scopeId, provider)
  }

  unregister(scopeId: CommandScope): void {
    this.scopes.delete(scopeId)
  }

  /** The nearest first. */
  get sortedScopes(): CommandProvider[] {
    return [...this.scopes.values()].toSorted((a, b) => SCOPE_LEVELS[b.scopeId] - SCOPE_LEVELS[a.scopeId])
  }

  get activeCommands(): Command[] {
    return this.sortedScopes.flatMap(provider => provider.getCommands())
  }

  /** Runs the nearest enabled command of a shortcut, and tells whether there was one. */
  dispatch(shortcutKey: ShortcutKey): boolean {
    const command = this.activeCommands.find(each => each.shortcutKey === shortcutKey && each.enabled !== false)
    command?.execute()
    return command !== undefined
  }
}

export const commandRegistry = new CommandRegistry()
