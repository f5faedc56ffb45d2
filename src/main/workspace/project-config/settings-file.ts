import { projectSettingsSchema, type ProjectSettings } from '#shared/project-settings.ts'

import { log } from '../../core/log/index.ts'

/** Far above any real settings file: a file that came back cut would read as malformed. */
export const MAX_CONFIG_BYTES = 16 * 1024 * 1024

/** Fails on text that is not JSON or breaks any of the checks; nothing is accepted in part. */
export function parseSettings(raw: string): ProjectSettings {
  // Some editors put a byte-order mark in front, which JSON does not know.
  return projectSettingsSchema.parse(JSON.parse(raw.replace(/^\uFEFF/, '')))
}

export function parseSettingsOrDefault(raw: string, source: string): ProjectSettings {
  try {
    return parseSettings(raw)
  } catch (error) {
    log.warn(`Failed to parse ${source}, using defaults`, error)
    return projectSettingsSchema.parse({})
  }
}
