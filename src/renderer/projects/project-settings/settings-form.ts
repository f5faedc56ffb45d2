import { compareStructural, makeAutoObservable, observableRef, runInAction } from 'mobx'

import { errorMessage } from '#shared/error-message.ts'
import type { ProjectSettings } from '#shared/project-settings.ts'
import type { Failure, Result } from '#shared/result.ts'

import { formToSettings, settingsToForm, type FormValues } from './form-values.ts'

export interface SettingsFile {
  /** Rejects if the file can't be read. */
  read(): Promise<ProjectSettings>
  write(settings: ProjectSettings): Promise<Result<undefined, Failure>>
}

interface SaveError {
  message: string
  field?: keyof FormValues
}

/**
 * The person's changes to a project's settings. Others, such as an agent or a pull, can change the file too. So when it
 * is saved, only the fields that were changed here are merged into its current content.
 */
export class SettingsForm {
  /** The settings in the file. Undefined until they have loaded. */
  stored: FormValues | undefined = undefined
  changes: Partial<FormValues> = {}
  isSaving = false
  /** True after a save, until something is changed again. */
  isSaved = false
  /** Why the file could not be read. */
  loadError: string | undefined = undefined
  saveError: SaveError | undefined = undefined
  readonly #file: SettingsFile

  constructor(file: SettingsFile) {
    this.#file = file
    makeAutoObservable(this, { stored: observableRef, changes: observableRef }, { autoBind: true })
  }

  get values(): FormValues | undefined {
    return this.stored && { ...this.stored, ...this.changes }
  }

  get isDirty(): boolean {
    return Object.keys(this.changes).length > 0
  }

  /** The changes in a form that can be stored as JSON, which has no undefined. */
  get snapshot(): object {
    return Object.fromEntries(Object.entries(this.changes).map(([field, value]) => [field, value ?? null]))
  }

  /** Adds changes from a `snapshot`. What was typed since is kept. */
  restoreChanges(snapshot: object): void {
    const saved = Object.fromEntries(Object.entries(snapshot).map(([field, value]) => [field, value ?? undefined]))
    this.changes = { ...saved, ...this.changes }
    this.#dropSaved()
  }

  async load(): Promise<void> {
    runInAction(() => {
      this.loadError = undefined
      this.isSaved = false
    })
    try {
      this.#take(await this.#file.read())
    } catch (error) {
      runInAction(() => {
        this.loadError = errorMessage(error)
      })
    }
  }

  change<K extends keyof FormValues>(field: K, value: FormValues[K]): void {
    const { [field]: _, ...others } = this.changes
    this.changes = isSame(field, value, this.stored?.[field]) ? others : { ...others, [field]: value }
    // An empty new row is shown, but does not count as a change.
    if (field === 'customScripts' && this.stored && !(field in this.changes))
      this.stored = { ...this.stored, [field]: value }
    this.isSaved = false
    this.saveError = undefined
  }

  discard(): void {
    this.changes = {}
    this.saveError = undefined
  }

  async save(): Promise<boolean> {
    const { values, changes: sent } = this
    if (this.isSaving || !this.isDirty || !values) return false
    this.saveError = findIncomplete(values, sent)
    if (this.saveError) return false
    this.isSaving = true
    try {
      const current = settingsToForm(await this.#readAgain())
      const result = await this.#file.write(formToSettings({ ...current, ...sent }))
      if (!result.success) {
        const { type, message } = result.error
        const field = type === 'invalid-worktree-directory' ? 'worktreeDirectory' : undefined
        runInAction(() => {
          this.saveError = { message, field }
        })
        return false
      }
      const stored = await this.#readAgain()
      runInAction(() => {
        // Keeps what was typed during the save.
        const later = Object.entries(this.changes).filter(([field, value]) => Reflect.get(sent, field) !== value)
        this.changes = Object.fromEntries(later)
        this.isSaved = later.length === 0
        this.#take(stored)
      })
      return true
    } catch (error) {
      runInAction(() => {
        this.saveError = { message: errorMessage(error) }
      })
      return false
    } finally {
      runInAction(() => {
        this.isSaving = false
      })
    }
  }

  /** Adds the file's name, because the error alone would not be clear beside the form. */
  async #readAgain(): Promise<ProjectSettings> {
    try {
      return await this.#file.read()
    } catch (error) {
      throw new Error(`.tolvan.json can't be read: ${errorMessage(error)}`, { cause: error })
    }
  }

  #take(settings: ProjectSettings): void {
    runInAction(() => {
      this.stored = settingsToForm(settings)
      this.#dropSaved()
    })
  }

  /** The window may have closed during a save. What was saved would otherwise replace later changes in the file. */
  #dropSaved(): void {
    const { stored } = this
    if (!stored) return
    const fields = Object.keys(this.changes) as (keyof FormValues)[]
    const open = fields.filter(field => !isSame(field, this.changes[field], stored[field]))
    this.changes = Object.fromEntries(open.map(field => [field, this.changes[field]]))
  }
}

function findIncomplete(values: FormValues, { customScripts = [] }: Partial<FormValues>): SaveError | undefined {
  if (!values.provisionCommand !== !values.terminateCommand) {
    const field = values.provisionCommand ? 'terminateCommand' : 'provisionCommand'
    return { message: 'A workspace provider needs both commands', field }
  }
  const half = customScripts.find(({ name, command }) => !name.trim() !== !command.trim())
  if (!half) return undefined
  const message = half.name.trim() ? `The script "${half.name.trim()}" needs a command` : 'A custom script needs a name'
  return { message, field: 'customScripts' }
}

function isSame<K extends keyof FormValues>(field: K, a: FormValues[K], b: FormValues[K] | undefined): boolean {
  const withTexts = (value: unknown) =>
    field === 'customScripts' ? (value as FormValues['customScripts']).filter(row => row.name || row.command) : value
  return b === undefined ? a === undefined : compareStructural(withTexts(a), withTexts(b))
}
