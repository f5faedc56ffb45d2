import { projectSettingsSchema, type ProjectSettings } from '#shared/project-settings.ts'

import { log } from '../../core/log/index.ts'

/** Far above any real settings file, since a truncated file would seem to be malformed. */
export const MAX_CONFIG_BYTES = 16 * 1024 * 1024

/** Throws for text that is not JSON or has an invalid value. Nothing is accepted in part. */
export function parseSettings(raw: string): ProjectSettings {
  // Some editors write a byte-order mark first, which JSON does not allow.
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
