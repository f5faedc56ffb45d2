import { DEFAULT_REMOTE_NAME } from '#shared/git.ts'
import {
  projectSettingsSchema,
  type ProjectSettings,
  type UpdateProjectSettingsError,
} from '#shared/project-settings.ts'
import { err, ok, type Result } from '#shared/result.ts'

import { log } from '../../core/log/index.ts'
import { parseSettings, parseSettingsOrDefault } from './settings-file.ts'
import type { InvalidWorktreeDirectory } from './worktree-directory.ts'

/** The settings of one open project. They are read from the file at each call. */
export interface ProjectSettingsProvider {
  /** Returns the defaults for a missing or malformed file. Throws only when an existing file can't be read. */
  get(): Promise<ProjectSettings>
  /** Throws for a malformed file too, for callers that must not continue with a default. Undefined without a file. */
  getValid(): Promise<ProjectSettings | undefined>
  update(settings: unknown): Promise<Result<undefined, UpdateProjectSettingsError>>
  /** `found` are the settings, if they were just read. */
  getDefaultBranch(found?: ProjectSettings): Promise<string>
  getRemote(): Promise<string>
  /** Where worktrees are if the settings name no directory. */
  readonly defaultWorktreeDirectory: string
  /** The folder for the project's new worktrees. */
  getWorktreeDirectory(): Promise<string>
}

/** The common part for projects on this machine and on an SSH host. */
export abstract class SettingsFileProvider implements ProjectSettingsProvider {
  readonly #source: string
  readonly #defaultBranchFallback: string | Promise<string>

  constructor(source: string, defaultBranchFallback: string | Promise<string>) {
    this.#source = source
    this.#defaultBranchFallback = defaultBranchFallback
  }

  /** The file's whole text; undefined only when there is no file. */
  protected abstract read(): Promise<string | undefined>
  protected abstract write(text: string): Promise<void>
  /** Copies the file to this name beside it. Returns false when the name is taken. */
  protected abstract copyTo(name: string): Promise<boolean>
  protected abstract validateWorktreeDirectory(
    directory: string | undefined,
  ): Promise<Result<string | undefined, InvalidWorktreeDirectory>>
  abstract get defaultWorktreeDirectory(): string
  abstract getWorktreeDirectory(): Promise<string>

  async get(): Promise<ProjectSettings> {
    return parseSettingsOrDefault((await this.read()) ?? '{}', this.#source)
  }

  async getValid(): Promise<ProjectSettings | undefined> {
    const text = await this.read()
    return text === undefined ? undefined : parseSettings(text)
  }

  async update(settings: unknown): Promise<Result<undefined, UpdateProjectSettingsError>> {
    const checked = projectSettingsSchema.safeParse(settings)
    if (!checked.success) return err({ type: 'invalid-settings', message: 'These settings are not valid.' })
    const directory = await this.validateWorktreeDirectory(checked.data.worktreeDirectory)
    if (!directory.success) return directory
    try {
      await this.#keepUnreadable()
      await this.write(JSON.stringify({ ...checked.data, worktreeDirectory: directory.data }, null, 2))
      return ok()
    } catch (error) {
      log.warn(`Failed to write ${this.#source}`, error)
      return err({ type: 'error', message: 'The settings file could not be written.' })
    }
  }

  async getDefaultBranch(found?: ProjectSettings): Promise<string> {
    const { defaultBranch } = found ?? (await this.get())
    const name = typeof defaultBranch === 'object' ? defaultBranch.name : defaultBranch
    return name || this.#defaultBranchFallback
  }

  async getRemote(): Promise<string> {
    return (await this.get()).remote ?? DEFAULT_REMOTE_NAME
  }

  /**
   * A malformed file is shown as the defaults, and saving those would delete the person's scripts. So its text is
   * copied.
   */
  async #keepUnreadable(): Promise<void> {
    const text = await this.read()
    if (!text?.trim()) return
    try {
      parseSettings(text)
    } catch {
      let name = '.tolvan.invalid.json'
      for (let n = 2; !(await this.copyTo(name)); n++) name = `.tolvan.invalid-${n}.json`
      log.warn(`${this.#source} could not be parsed; its text was kept as ${name}`)
    }
  }
}
