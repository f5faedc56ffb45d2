import { z } from 'zod'

import { AGENT_PROVIDER_IDS, type AgentProviderId } from './agent-catalog/index.ts'
import { OPEN_IN_APP_IDS } from './open-in-apps.ts'
import { SHORTCUT_KEYS, type ShortcutKey } from './shortcuts.ts'
import { DARK_THEME, LIGHT_THEME } from './theme.ts'

export const DEFAULT_AGENT_ID: AgentProviderId = 'claude'
export const DEFAULT_REVIEW_PROMPT =
  'Review all changes in this worktree. Focus on correctness, regressions, edge cases, and missing tests. List concrete issues first, then note residual risks.'

/** A key combination, or null to remove the shortcut. If missing, the default applies. */
const binding = z.string().nullable().optional()
const keyboardBindings = Object.fromEntries(SHORTCUT_KEYS.map(key => [key, binding])) as Record<
  ShortcutKey,
  typeof binding
>

/** The schemas of the program's settings. */
export const appSettingsSchemas = {
  localProject: z.object({
    defaultProjectsDirectory: z.string(),
    defaultWorktreeDirectory: z.string(),
    branchPrefix: z.string(),
    pushOnCreate: z.boolean(),
    writeAgentConfigToGitIgnore: z.boolean(),
  }),
  tasks: z.object({ autoGenerateName: z.boolean(), autoTrustWorktrees: z.boolean() }),
  agentAutoApproveDefaults: z.partialRecord(z.enum(AGENT_PROVIDER_IDS), z.boolean()).default({}),
  defaultAgent: z.enum(AGENT_PROVIDER_IDS).default(DEFAULT_AGENT_ID),
  reviewPrompt: z.string().default(DEFAULT_REVIEW_PROMPT),
  /** Contains only the shortcuts that the person has changed. */
  keyboard: z.object(keyboardBindings).default({}),
  notifications: z.object({
    enabled: z.boolean(),
    sound: z.boolean(),
    osNotifications: z.boolean(),
    soundFocusMode: z.enum(['always', 'unfocused']),
  }),
  /** Null follows the system. */
  theme: z.enum([LIGHT_THEME, DARK_THEME]).nullable().catch(null),
  openIn: z.object({ default: z.enum(OPEN_IN_APP_IDS), hidden: z.array(z.enum(OPEN_IN_APP_IDS)) }),
  interface: z.object({
    taskHoverAction: z.enum(['delete', 'archive']),
    autoRightSidebarBehavior: z.boolean(),
    workMode: z.enum(['dev', 'everyday']).default('dev'),
  }),
  terminal: z.object({ fontFamily: z.string().optional(), autoCopyOnSelection: z.boolean() }),
  browserPreview: z.object({ enabled: z.boolean() }),
  /** 0 switches a limit off. */
  resources: z.object({
    idleTaskTimeoutMinutes: z.int().min(0).default(30),
    maxProvisionedTasks: z.int().min(0).default(5),
  }),
}

export type AppSettingsKey = keyof typeof appSettingsSchemas
export type AppSettings = { [K in AppSettingsKey]: z.output<(typeof appSettingsSchemas)[K]> }

/** How the person has changed the way in which an agent is started. */
export const providerCustomConfigEntrySchema = z.object({
  cli: z.string().optional(),
  resumeFlag: z.string().optional(),
  defaultArgs: z.array(z.string()).optional(),
  autoApproveFlag: z.string().optional(),
  initialPromptFlag: z.string().optional(),
  sessionIdFlag: z.string().optional(),
  sessionIdOnResumeOnly: z.boolean().optional(),
  extraArgs: z.string().optional(),
  env: z.record(z.string(), z.string()).optional(),
})
export type ProviderCustomConfig = z.output<typeof providerCustomConfigEntrySchema>

/** A setting's current value, its default, and the person's changes. */
export interface SettingWithMeta<T> {
  value: T
  defaults: T
  /**
   * The changed fields of a record, or any other value that differs from the default. Empty when nothing was changed.
   */
  overrides: Partial<T> | Record<string, never>
}
