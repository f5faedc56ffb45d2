import { z } from 'zod'

import { log } from '../log/index.ts'

const buildSchema = z.object({
  BUILD_VARIANT: z.enum(['canary', 'prod']).default('prod'),
  POSTHOG_KEY: z.string().optional(),
  POSTHOG_HOST: z.string().optional(),
})

/** The pages that the Help menu opens. Whoever publishes a build can set their addresses. Empty if there are none. */
export const TOLVAN_DOCS_URL = process.env.TOLVAN_BUILD_DOCS_URL ?? ''
export const TOLVAN_RELEASES_URL = process.env.TOLVAN_BUILD_RELEASES_URL ?? ''

/** The repository on GitHub with the notes of each release, as "owner/name". */
export const RELEASES_REPOSITORY = process.env.TOLVAN_BUILD_RELEASES_REPOSITORY

/** The maker's website. Without its address, none of its pages is opened. */
export const TOLVAN_WEBSITE_URL = (process.env.TOLVAN_BUILD_WEBSITE_URL ?? '').replace(/\/+$/, '')

/** The hosted account service. Without its address, this program keeps the accounts itself. */
export const TOLVAN_ACCOUNT_URL = process.env.TOLVAN_ACCOUNT_URL || process.env.TOLVAN_BUILD_ACCOUNT_URL
export const TOLVAN_ACCOUNT_KEY = process.env.TOLVAN_ACCOUNT_KEY || process.env.TOLVAN_BUILD_ACCOUNT_KEY

const runtimeSchema = z.object({
  TELEMETRY_ENABLED: z.string().optional(),
  INSTALL_SOURCE: z.string().optional(),
})

/** Returns an empty section, without defaults, when a variable is invalid, so that the program still starts. */
function parseSection<T extends z.ZodObject>(schema: T, source: unknown, label: string): Partial<z.infer<T>> {
  const parsed = schema.safeParse(source)
  if (parsed.success) return parsed.data
  log.error(`[env:${label}] Failed to parse environment variables`, { error: parsed.error })
  return {}
}

export const env = {
  // The bundler replaces these variables with the build's own values.
  build: parseSection(
    buildSchema,
    {
      BUILD_VARIANT: process.env.TOLVAN_BUILD_VARIANT,
      POSTHOG_KEY: process.env.TOLVAN_BUILD_POSTHOG_KEY,
      POSTHOG_HOST: process.env.TOLVAN_BUILD_POSTHOG_HOST,
    },
    'build',
  ),
  /** Turned on by the person: `TOLVAN_FEATURE_FLAGS=workspace-provider,other`. */
  featureFlags: Object.fromEntries(
    (process.env.TOLVAN_FEATURE_FLAGS ?? '')
      .split(',')
      .map(name => name.trim())
      .filter(Boolean)
      .map((name): [string, boolean] => [name, true]),
  ),
  runtime: parseSection(runtimeSchema, process.env, 'runtime'),
}
