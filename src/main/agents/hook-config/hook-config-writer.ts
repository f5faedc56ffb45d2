import { AGENTS, type AgentsWith } from '#shared/agent-catalog/index.ts'

import { log } from '../../core/log/index.ts'
import type { IExecutionContext } from '../../host/exec/index.ts'
import type { IFileSystem } from '../../host/fs/index.ts'
import { changeFolderFile, type ConfigFolder, excludeFromGit, type WriteOwnFiles } from '../config-files/index.ts'
import { piTolvanExtension } from './agent-plugins.ts'
import { readClaudeVersion, withClaudeHooks } from './claude-hooks.ts'
import { codexNotifyArgs } from './codex-notify.ts'
import { undoFormerChanges } from './former-changes.ts'

type HookedAgent = AgentsWith<'hookFile'>

/** They return the new text of the agent's file for its version. */
const HOOK_WRITERS: Readonly<Record<HookedAgent, (text: string, version?: string) => string>> = {
  claude: withClaudeHooks,
  pi: () => piTolvanExtension,
}
const isHooked = (providerId: string): providerId is HookedAgent => Object.hasOwn(HOOK_WRITERS, providerId)

export interface HookConfigOptions {
  /** Whether git ignores the written files. */
  hidesFromGit?: boolean
  /** The agent's variables. */
  env?: NodeJS.ProcessEnv
  /** The words that start the agent, if nothing else decides which program that is. */
  command?: string[]
}

/**
 * Makes the agents of one worktree report to the hook server. The files that it writes are the same for all sessions.
 */
export class HookConfigWriter {
  readonly #folder: ConfigFolder

  /** Paths in `files` are relative to the worktree. */
  constructor(files: IFileSystem, ctx: IExecutionContext, writeOwnFiles?: WriteOwnFiles) {
    this.#folder = { files, ctx, writeOwnFiles }
  }

  /**
   * Returns the arguments that the agent needs for its reports. They may not arrive all the same, since curl can be
   * missing, or the agent's version may ignore the file. Throws when a file cannot be read, parsed or written.
   */
  async writeForProvider(
    providerId: string,
    { hidesFromGit = true, env = process.env, command }: HookConfigOptions = {},
  ): Promise<string[]> {
    const version = providerId === 'claude' && command ? readClaudeVersion(command, this.#folder.ctx) : undefined
    await undoFormerChanges(this.#folder).catch((error: unknown) => {
      log.warn('HookConfigWriter: failed to restore files of the repository', { error: String(error) })
    })
    if (isHooked(providerId)) await this.#write(providerId, hidesFromGit, await version)
    return providerId === 'codex' ? codexNotifyArgs(env) : []
  }

  async #write(providerId: HookedAgent, hidesFromGit: boolean, version?: string): Promise<void> {
    const { hookFile } = AGENTS[providerId]
    const { files, ctx } = this.#folder
    await changeFolderFile(this.#folder, hookFile, text => HOOK_WRITERS[providerId](text, version), {
      keepTracked: true,
      // Runs first: an ignored file never counts as unsaved work, whatever the agent writes into it later.
      prepare: async () => hidesFromGit && excludeFromGit(ctx, await files.realPath(''), [hookFile]),
    })
  }
}
