import { constants, copyFile, realpath } from 'node:fs/promises'
import { homedir } from 'node:os'
import path from 'node:path'

import { PROJECT_CONFIG_FILE } from '#shared/project-settings.ts'

import { log } from '../../core/log/index.ts'
import { appSettingsService } from '../../core/settings/index.ts'
import { LocalFileSystem, makeFolders, readTextFile } from '../../host/fs/index.ts'
import { SettingsFileProvider } from './settings-provider.ts'
import {
  normalizeWorktreeDirectory,
  resolveAndValidateWorktreeDirectory,
  type DirectoryRules,
} from './worktree-directory.ts'

export class LocalProjectSettingsProvider extends SettingsFileProvider {
  readonly #file: string
  readonly #rules: DirectoryRules
  readonly #getDefaultWorktreeDirectory: () => string

  constructor(
    projectPath: string,
    defaultBranchFallback: string,
    getDefaultWorktreeDirectory = () => appSettingsService.get('localProject').defaultWorktreeDirectory,
  ) {
    const file = path.join(projectPath, PROJECT_CONFIG_FILE)
    super(file, defaultBranchFallback)
    this.#file = file
    this.#rules = { projectPath, path, getHomeDirectory: async () => homedir() }
    this.#getDefaultWorktreeDirectory = getDefaultWorktreeDirectory
  }

  get defaultWorktreeDirectory(): string {
    return this.#getDefaultWorktreeDirectory()
  }

  async getWorktreeDirectory(): Promise<string> {
    const { worktreeDirectory } = await this.get()
    const { defaultWorktreeDirectory } = this
    if (!worktreeDirectory) return defaultWorktreeDirectory
    const normalized = await normalizeWorktreeDirectory(worktreeDirectory, this.#rules)
    if (normalized.success) return normalized.data
    log.warn('LocalProjectSettingsProvider: invalid worktreeDirectory, falling back to default', {
      worktreeDirectory,
      defaultWorktreeDirectory,
      error: normalized.error.type,
    })
    return defaultWorktreeDirectory
  }

  protected async read(): Promise<string | undefined> {
    return readTextFile(this.#file).catch(unless('ENOENT', undefined))
  }

  protected async write(text: string): Promise<void> {
    // On a full disk this keeps the old text, while `writeFile` would lose the person's scripts.
    await new LocalFileSystem(this.#rules.projectPath).write(PROJECT_CONFIG_FILE, text)
  }

  protected copyTo(name: string): Promise<boolean> {
    const copy = path.join(path.dirname(this.#file), name)
    return copyFile(this.#file, copy, constants.COPYFILE_EXCL).then(() => true, unless('EEXIST', false))
  }

  protected validateWorktreeDirectory(directory: string | undefined) {
    return resolveAndValidateWorktreeDirectory(directory, this.#rules, { mkdir: makeFolders, realPath: realpath })
  }
}

/** For `catch()`: returns `value` for an error with this code, and rethrows all others. */
function unless<T>(code: string, value: T): (error: unknown) => T {
  return error => {
    if ((error as NodeJS.ErrnoException).code === code) return value
    throw error
  }
}
