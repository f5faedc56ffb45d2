import { type AppSettings, type AppSettingsKey, appSettingsSchemas, type SettingWithMeta } from '#shared/settings.ts'

import { defaultAppSettings } from './defaults.ts'
import {
  computeDelta,
  isDeepEqual,
  isRecord,
  mergeDeep,
  readStored,
  unlessEmpty,
  validate,
  writeStored,
} from './stored-settings.ts'

export class SettingsStore {
  #cache: Partial<AppSettings> = {}

  initialize(): void {
    this.getAll()
  }

  /** Returns undefined for an unknown key. */
  get<K extends AppSettingsKey>(key: K): AppSettings[K] {
    if (!isSetting(key)) return undefined as never
    if (!Object.hasOwn(this.#cache, key)) this.#cache[key] = this.getWithMeta(key).value
    return this.#cache[key] as AppSettings[K]
  }

  getAll(): AppSettings {
    const keys = Object.keys(appSettingsSchemas) as AppSettingsKey[]
    return Object.fromEntries(keys.map(key => [key, this.get(key)])) as AppSettings
  }

  getWithMeta<K extends AppSettingsKey>(key: K): SettingWithMeta<AppSettings[K]> {
    assertSetting(key)
    const defaults = defaultAppSettings()[key]
    const stored = readStored(key) as AppSettings[K] | undefined
    if (stored === undefined) return { value: defaults, defaults, overrides: {} }
    if (isRecord(stored) && isRecord(defaults)) {
      const value = mergeDeep(defaults, stored) as AppSettings[K]
      return { value, defaults, overrides: computeDelta(stored, defaults) as Partial<AppSettings[K]> }
    }
    return { value: stored, defaults, overrides: isDeepEqual(stored, defaults) ? {} : stored }
  }

  /** Takes the setting's whole value, not only what changed in it. */
  update<K extends AppSettingsKey>(key: K, value: AppSettings[K]): void {
    assertSetting(key)
    const valid = validate(appSettingsSchemas[key], value, `The setting "${key}"`)
    const defaults: unknown = defaultAppSettings()[key]
    if (isRecord(valid) && isRecord(defaults)) this.#write(key, unlessEmpty(computeDelta(valid, defaults)))
    else this.#write(key, isDeepEqual(valid, defaults) ? undefined : valid)
  }

  reset(key: AppSettingsKey): void {
    assertSetting(key)
    this.#write(key, undefined)
  }

  resetField(key: AppSettingsKey, field: string): void {
    assertSetting(key)
    const stored = readStored(key)
    if (!isRecord(stored)) return
    const { [field]: _, ...rest } = stored
    this.#write(key, unlessEmpty(rest))
  }

  #write(key: AppSettingsKey, value: unknown): void {
    writeStored(key, value)
    delete this.#cache[key]
  }
}

function isSetting(key: string): boolean {
  return Object.hasOwn(appSettingsSchemas, key)
}

/** Other services keep rows of their own in the same table. */
function assertSetting(key: string): void {
  if (!isSetting(key)) throw new Error(`There is no setting "${key}"`)
}
