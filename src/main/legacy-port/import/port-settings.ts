/*
 * Carries settings over from the older `settings.json`. The file is read and translated to the
 * current keys, values that are missing or of the wrong kind drop out as undefined, and the rest
 * is stored one key at a time. A refused setting is logged and does not stop the others, whereas
 * an error of the database is thrown on to end the import.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'

import { errorMessage } from '#shared/error-message.ts'
import type { AppSettings, AppSettingsKey } from '#shared/settings.ts'
import { DARK_THEME, LIGHT_THEME } from '#shared/theme.ts'

import { isJsonObject } from '../../agents/config-files/index.ts'
import { log } from '../../core/log/index.ts'
import { appSettingsService } from '../../core/settings/index.ts'
import { toTrimmedString } from '../sources/index.ts'

type Fields = Record<string, unknown>

/**
 * Null is a real value here, the one for `system`. A theme that is not listed gives undefined,
 * which leaves the current theme alone.
 */
const LEGACY_THEMES = new Map<unknown, AppSettings['theme']>([
  ['light', LIGHT_THEME],
  ['dark', DARK_THEME],
  ['dark-black', DARK_THEME],
  ['system', null],
])

/** Stores the settings of the first generation over the current ones. What it does not mention stays as it is. */
export function portLegacySettings(userDataPath: string): void {
  const legacy = readJsonFile(join(userDataPath, 'settings.json'))
  const translated = Object.entries(legacy ? translate(legacy) : {}) as [AppSettingsKey, unknown][]
  const changes = translated.filter(([, value]) => value !== undefined)
  // The filter does the storing as well: `changeSetting` runs once for each change, and the
  // accepted ones are counted.
  const imported = changes.filter(([key, value]) => changeSetting(key, value)).length
  log.info(`legacy-port: settings: imported=${imported}, skipped=${changes.length - imported}`)
}

/** Of a record, only the given fields are changed. Returns whether the value was accepted. */
export function changeSetting(key: AppSettingsKey, value: unknown): boolean {
  const current = appSettingsService.get(key)
  try {
    // With `{ enabled: true, sound: true }` stored, a value of `{ sound: false }` gives `{
    // enabled: true, sound: false }`. The merge is shallow, so a nested record would be replaced
    // as a whole.
    const changed = isJsonObject(value) ? { ...(current as Fields), ...value } : value
    appSettingsService.update(key, changed as typeof current)
    return true
  } catch (error) {
    // After an error of the database, the import's transaction may have ended.
    if (error instanceof Error && 'errcode' in error) throw error
    log.warn('legacy-port: settings: a setting was refused', { key, error: errorMessage(error) })
    return false
  }
}

/**
 * A file that is absent, unreadable or not valid JSON counts as having no settings, so the import
 * goes on with the rows it has already added.
 */
function readJsonFile(path: string): Fields | undefined {
  try {
    const value: unknown = JSON.parse(readFileSync(path, 'utf8'))
    return isJsonObject(value) ? value : undefined
  } catch {
    return undefined
  }
}

/** What the older settings are called now. Values of an unexpected kind are undefined. */
function translate(legacy: Fields): Partial<Record<AppSettingsKey, unknown>> {
  // A missing group, or one that is not an object, becomes an empty one. Its fields are then
  // undefined and drop out, with no check needed at each use.
  const group = (name: string): Fields => (isJsonObject(legacy[name]) ? legacy[name] : {})
  const tasks = group('tasks')
  const notifications = group('notifications')
  return {
    localProject: definedFields({
      branchPrefix: text(group('repository').branchPrefix),
      pushOnCreate: flag(group('repository').pushOnCreate),
    }),
    tasks: definedFields({
      autoGenerateName: flag(tasks.autoGenerateName),
      autoTrustWorktrees: flag(tasks.autoTrustWorktrees),
    }),
    notifications: definedFields({
      enabled: flag(notifications.enabled),
      sound: flag(notifications.sound),
      osNotifications: flag(notifications.osNotifications),
      soundFocusMode: ['always', 'unfocused'].find(mode => mode === notifications.soundFocusMode),
    }),
    defaultAgent: legacy.defaultProvider,
    reviewPrompt: text(group('review').prompt),
    theme: LEGACY_THEMES.get(group('interface').theme),
    terminal: definedFields({ fontFamily: text(group('terminal').fontFamily) }),
  }
}

const text = (value: unknown) => (typeof value === 'string' ? toTrimmedString(value) : undefined)
/**
 * Takes real booleans only. A `1` or `"true"` in the file is ignored rather than converted.
 */
const flag = (value: unknown) => (typeof value === 'boolean' ? value : undefined)

/** Returns undefined if no field is defined. */
function definedFields(fields: Fields): Fields | undefined {
  // False and null stay, as only undefined means "not mentioned". Returning undefined for an empty
  // group keeps it out of the changes, so it is neither stored nor counted as imported.
  const defined = Object.entries(fields).filter(([, value]) => value !== undefined)
  return defined.length === 0 ? undefined : Object.fromEntries(defined)
}
