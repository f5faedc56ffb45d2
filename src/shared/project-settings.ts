import { z } from 'zod'

import type { Failure } from './result.ts'

/** The file in a project's top folder that holds its settings; a task's worktree may have its own. */
export const PROJECT_CONFIG_FILE = '.tolvan.json'

/** Files that are usually not committed, but that a new worktree needs to run. */
export const DEFAULT_PRESERVE_PATTERNS = [
  '.env',
  '.env.keys',
  '.env.local',
  '.env.*.local',
  '.envrc',
  'docker-compose.override.yml',
  PROJECT_CONFIG_FILE,
]

/** A branch name. The object form names a branch of the project's remote. */
export const defaultBranchSettingSchema = z.union([z.string(), z.object({ name: z.string(), remote: z.literal(true) })])

export const projectSettingsSchema = z.object({
  /** Patterns of files that are copied from the main checkout into each new worktree. */
  preservePatterns: z.array(z.string()).default(() => [...DEFAULT_PRESERVE_PATTERNS]),
  /** A command line that runs before the shell or agent of each session. */
  shellSetup: z.string().optional(),
  tmux: z.boolean().optional(),
  scripts: z
    .object({
      setup: z.string().optional(),
      run: z.string().optional(),
      teardown: z.string().optional(),
    })
    .optional(),
  worktreeDirectory: z.string().trim().optional(),
  defaultBranch: defaultBranchSettingSchema.optional(),
  remote: z.string().optional(),
  customScripts: z.array(z.object({ name: z.string().min(1), command: z.string().min(1) })).optional(),
  /** Commands that create and remove a machine for each task. */
  workspaceProvider: z
    .object({
      type: z.literal('script'),
      provisionCommand: z.string().min(1),
      terminateCommand: z.string().min(1),
    })
    .optional(),
})

export type ProjectSettings = z.infer<typeof projectSettingsSchema>

export type UpdateProjectSettingsError = Failure<'invalid-settings' | 'invalid-worktree-directory' | 'error'>
