import { z } from 'zod'

import type { ChangedSetting } from '#shared/settings.ts'

import { db, first, run } from '../db/index.ts'
import { log } from '../log/index.ts'
import { settingEvents } from './setting-events.ts'

export type Fields = Record<string, unknown>

export function isRecord(value: unknown): value is Fields {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

/** Returns undefined for invalid JSON too, so that the defaults apply. */
export function readStored(key: string): unknown {
  const row = first(db.selectFrom('app_settings').select('value').where('key', '=', key))
  try {
    return row && JSON.parse(row.value)
  } catch {
    return undefined
  }
}

/** Deletes the row when `value` is undefined. */
export function writeStored(key: ChangedSetting, value: unknown): void {
  if (value === undefined) {
    run(db.deleteFrom('app_settings').where('key', '=', key))
  } else {
    const stored = { value: JSON.stringify(value) }
    run(
      db
        .insertInto('app_settings')
        .values({ key, ...stored })
        .onConflict(row => row.column('key').doUpdateSet(stored)),
    )
  }
  settingEvents._emit('setting:changed', key)
}

export function mergeDeep(base: Fields, changes: Fields): Fields {
  const merged = { ...base }
  for (const [name, value] of Object.entries(changes)) {
    if (value === undefined) continue
    const inner = merged[name]
    merged[name] = isRecord(inner) && isRecord(value) ? mergeDeep(inner, value) : value
  }
  return merged
}

export function isDeepEqual(a: unknown, b: unknown): boolean {
  return JSON.stringify(a) === JSON.stringify(b)
}

/** The fields of `value` that differ from `defaults`. Only these are stored, so the others follow later defaults. */
export function computeDelta(value: Fields, defaults: Fields): Fields {
  return Object.fromEntries(
    Object.entries(value).filter(([name, field]) => field !== undefined && !isDeepEqual(field, defaults[name])),
  )
}

export function unlessEmpty(fields: Fields): Fields | undefined {
  return Object.keys(fields).length > 0 ? fields : undefined
}

const warnings = new Set<string>()

/**
 * Returns what is stored as far as it fits the schema, since another version or a person may have written it. Of a
 * record, only the wrong fields are left out. `what` is its name in the log.
 */
export function dropInvalid(schema: z.ZodType, defaults: unknown, stored: unknown, what: string): unknown {
  const isMerged = isRecord(stored) && isRecord(defaults)
  const check = (value: unknown) => schema.safeParse(isMerged ? mergeDeep(defaults, value as Fields) : value)
  const { error, data } = check(stored)
  if (!error) return isMerged ? stored : data
  const warning = `${what} is not valid, and is left out.\n${z.prettifyError(error)}`
  // Settings are read very often.
  if (!warnings.has(warning)) log.warn(warning)
  warnings.add(warning)
  if (!isMerged) return undefined
  return Object.fromEntries(Object.entries(stored).filter(([name, field]) => check({ [name]: field }).success))
}

/** `what` starts the error message, which the person reads. */
export function validate<S extends z.ZodType>(schema: S, value: unknown, what: string): z.output<S> {
  const parsed = schema.safeParse(value)
  if (parsed.success) return parsed.data
  throw new Error(`${what} is not valid.\n${z.prettifyError(parsed.error)}`)
}
