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

/** Joins the names to a path in the person's home folder. */
type PathInHome = (...names: string[]) => string

interface Setting<S extends z.ZodType> {
  schema: S
  getDefault: (inHome: PathInHome) => z.output<S>
}

type FieldsInHome<S extends z.ZodType> = (inHome: PathInHome) => z.input<S>

/** `fields` holds what the schema does not fill in itself. */
function setting<S extends z.ZodType>(schema: S, fields?: z.input<S> | FieldsInHome<S>): Setting<S> {
  const getFields = typeof fields === 'function' ? (fields as FieldsInHome<S>) : () => fields
  return { schema, getDefault: inHome => schema.parse(getFields(inHome)) }
}

/** The program's settings, each with its schema and its default. */
export const APP_SETTINGS = {
  localProject: setting(
    z.object({
      defaultProjectsDirectory: z.string(),
      defaultWorktreeDirectory: z.string(),
      branchPrefix: z.string(),
      pushOnCreate: z.boolean(),
      writeAgentConfigToGitIgnore: z.boolean(),
    }),
    inHome => ({
      defaultProjectsDirectory: inHome('tolvan', 'repositories'),
      defaultWorktreeDirectory: inHome('tolvan', 'worktrees'),
      branchPrefix: 'tolvan',
      pushOnCreate: true,
      writeAgentConfigToGitIgnore: true,
    }),
  ),
  tasks: setting(z.object({ autoGenerateName: z.boolean(), autoTrustWorktrees: z.boolean() }), {
    autoGenerateName: true,
    autoTrustWorktrees: true,
  }),
  agentAutoApproveDefaults: setting(z.partialRecord(z.enum(AGENT_PROVIDER_IDS), z.boolean()).default({})),
  defaultAgent: setting(z.enum(AGENT_PROVIDER_IDS).default(DEFAULT_AGENT_ID)),
  reviewPrompt: setting(z.string().default(DEFAULT_REVIEW_PROMPT)),
  /** Contains only the shortcuts that the person has changed. */
  keyboard: setting(z.object(keyboardBindings).default({})),
  notifications: setting(
    z.object({
      enabled: z.boolean(),
      sound: z.boolean(),
      osNotifications: z.boolean(),
      soundFocusMode: z.enum(['always', 'unfocused']),
    }),
    { enabled: true, sound: true, osNotifications: true, soundFocusMode: 'always' },
  ),
  /** Null follows the system. */
  theme: setting(z.enum([LIGHT_THEME, DARK_THEME]).nullable().catch(null)),
  openIn: setting(z.object({ default: z.enum(OPEN_IN_APP_IDS), hidden: z.array(z.enum(OPEN_IN_APP_IDS)) }), {
    default: 'terminal',
    hidden: [],
  }),
  interface: setting(
    z.object({
      taskHoverAction: z.enum(['delete', 'archive']),
      autoRightSidebarBehavior: z.boolean(),
      workMode: z.enum(['dev', 'everyday']).default('dev'),
    }),
    { taskHoverAction: 'delete', autoRightSidebarBehavior: false },
  ),
  terminal: setting(z.object({ fontFamily: z.string().optional(), autoCopyOnSelection: z.boolean() }), {
    autoCopyOnSelection: false,
  }),
  browserPreview: setting(z.object({ enabled: z.boolean() }), { enabled: true }),
  /** 0 switches a limit off. */
  resources: setting(
    z.object({
      idleTaskTimeoutMinutes: z.int().min(0).default(30),
      maxProvisionedTasks: z.int().min(0).default(5),
    }),
    {},
  ),
}

export type AppSettingsKey = keyof typeof APP_SETTINGS
export type AppSettings = { [K in AppSettingsKey]: z.output<(typeof APP_SETTINGS)[K]['schema']> }

/** What can change: one of the program's settings, or how the agents are started. */
export type ChangedSetting = AppSettingsKey | 'providerConfigs'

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
