import { posix } from 'node:path'

import { PROJECT_CONFIG_FILE } from '#shared/project-settings.ts'
import { ok, type Result } from '#shared/result.ts'

import { log } from '../../core/log/index.ts'
import { resolveRemoteHome, type IExecutionContext } from '../../host/exec/index.ts'
import { unlessMissing, type IFileSystem } from '../../host/fs/index.ts'
import { getDefaultSshWorktreeDirectory } from './pool-location.ts'
import { MAX_CONFIG_BYTES } from './settings-file.ts'
import { SettingsFileProvider } from './settings-provider.ts'
import {
  normalizeWorktreeDirectory,
  resolveAndValidateWorktreeDirectory,
  type DirectoryRules,
  invalidDirectory,
  type InvalidWorktreeDirectory,
} from './worktree-directory.ts'

export class SshProjectSettingsProvider extends SettingsFileProvider {
  readonly #fs: IFileSystem
  readonly #rootFs: IFileSystem
  readonly #ctx: IExecutionContext
  readonly #rules: DirectoryRules
  #home?: Promise<Result<string, InvalidWorktreeDirectory>>

  /** `fs` is rooted at the project's path, `rootFs` at the host's "/". */
  constructor(
    fs: IFileSystem,
    defaultBranchFallback: string | Promise<string>,
    rootFs: IFileSystem,
    projectPath: string,
    ctx: IExecutionContext,
  ) {
    super(`${PROJECT_CONFIG_FILE} (ssh)`, defaultBranchFallback)
    this.#fs = fs
    this.#rootFs = rootFs
    this.#ctx = ctx
    this.#rules = {
      projectPath,
      path: posix,
      getHomeDirectory: async () => {
        const home = await this.getHomeDirectory()
        return home.success ? home.data : ''
      },
    }
  }

  /** Read once, and then kept for as long as the project is open. */
  getHomeDirectory(): Promise<Result<string, InvalidWorktreeDirectory>> {
    return (this.#home ??= resolveRemoteHome(this.#ctx).then(home => ok(home), invalidDirectory))
  }

  get defaultWorktreeDirectory(): string {
    return getDefaultSshWorktreeDirectory(this.#rules.projectPath)
  }

  async getWorktreeDirectory(): Promise<string> {
    const { worktreeDirectory } = await this.get()
    const { defaultWorktreeDirectory } = this
    if (!worktreeDirectory) return defaultWorktreeDirectory
    const normalized = await normalizeWorktreeDirectory(worktreeDirectory, this.#rules)
    if (!normalized.success) {
      log.warn('SshProjectSettingsProvider: invalid worktreeDirectory, falling back to default', {
        worktreeDirectory,
        defaultWorktreeDirectory,
        error: normalized.error.type,
      })
      return defaultWorktreeDirectory
    }
    try {
      await this.#rootFs.mkdir(normalized.data, { recursive: true })
      return normalized.data
    } catch {
      log.warn('SshProjectSettingsProvider: inaccessible worktreeDirectory, falling back to default', {
        worktreeDirectory,
        defaultWorktreeDirectory,
      })
      return defaultWorktreeDirectory
    }
  }

  protected async read(): Promise<string | undefined> {
    // After any other error, such as a broken connection, the defaults would be saved over the file.
    return (await this.#fs.read(PROJECT_CONFIG_FILE, MAX_CONFIG_BYTES).catch(unlessMissing))?.content
  }

  protected async write(text: string): Promise<void> {
    await this.#fs.write(PROJECT_CONFIG_FILE, text)
  }

  protected async copyTo(name: string): Promise<boolean> {
    if (await this.#fs.stat(name)) return false
    await this.#fs.copyFile(PROJECT_CONFIG_FILE, name)
    return true
  }

  protected validateWorktreeDirectory(directory: string | undefined) {
    return resolveAndValidateWorktreeDirectory(directory, this.#rules, this.#rootFs)
  }
}
