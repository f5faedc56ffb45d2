import { AGENTS, type AgentsWith } from '#shared/agent-catalog/index.ts'

import { type IExecutionContext, resolveCommandPath } from '../../host/exec/index.ts'
import type { IFileSystem } from '../../host/fs/index.ts'
import { changeFolderFile, type ConfigFolder, type WriteOwnFiles } from '../config-files/index.ts'
import { openCodePlugin, piTolvanExtension } from './agent-plugins.ts'
import { withClaudeHooks } from './claude-hooks.ts'
import { withCodexNotify } from './codex-notify.ts'
import { withGitIgnoreEntries } from './git-ignore.ts'

type HookedAgent = AgentsWith<'hookFile'>

/** Returns the new text of a file. */
type Change = (text: string) => string | Promise<string>

const HOOK_WRITERS: Readonly<Record<HookedAgent, Change>> = {
  claude: withClaudeHooks,
  codex: withCodexNotify,
  pi: () => piTolvanExtension,
  opencode: () => openCodePlugin,
}
const isHooked = (providerId: string): providerId is HookedAgent => Object.hasOwn(HOOK_WRITERS, providerId)

const GITIGNORE_PATH = '.gitignore'

export interface HookConfigOptions {
  writeGitIgnoreEntries?: boolean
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
   * Its reports may not arrive all the same, since curl can be missing, or the agent's version may ignore the file.
   * Throws when a file cannot be read, parsed or written.
   */
  async writeForProvider(providerId: string, { writeGitIgnoreEntries = true }: HookConfigOptions = {}): Promise<void> {
    if (!isHooked(providerId)) return
    const { cli, hookFile } = AGENTS[providerId]
    if (!(await resolveCommandPath(cli, this.#folder.ctx))) return
    await changeFolderFile(this.#folder, hookFile, HOOK_WRITERS[providerId], {
      keepTracked: true,
      // Runs first: an ignored file never counts as unsaved work, whatever the agent writes into it later.
      prepare: async () => writeGitIgnoreEntries && this.ensureGitIgnoreEntries([hookFile]),
    })
  }

  async ensureGitIgnoreEntries(entries: string[]): Promise<void> {
    await changeFolderFile(this.#folder, GITIGNORE_PATH, text => withGitIgnoreEntries(text, entries))
  }
}
