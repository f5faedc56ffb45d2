import { homedir } from 'node:os'
import { join } from 'node:path'

import { type AppSettings, DEFAULT_AGENT_ID, DEFAULT_REVIEW_PROMPT } from '#shared/settings.ts'

export function getDefaultLocalWorktreeDirectory(): string {
  return join(homedir(), 'tolvan', 'worktrees')
}

export function defaultAppSettings(): AppSettings {
  return {
    localProject: {
      defaultProjectsDirectory: join(homedir(), 'tolvan', 'repositories'),
      defaultWorktreeDirectory: getDefaultLocalWorktreeDirectory(),
      branchPrefix: 'tolvan',
      pushOnCreate: true,
      writeAgentConfigToGitIgnore: true,
    },
    tasks: { autoGenerateName: true, autoTrustWorktrees: true },
    agentAutoApproveDefaults: {},
    defaultAgent: DEFAULT_AGENT_ID,
    reviewPrompt: DEFAULT_REVIEW_PROMPT,
    keyboard: {},
    notifications: { enabled: true, sound: true, osNotifications: true, soundFocusMode: 'always' },
    theme: null,
    openIn: { default: 'terminal', hidden: [] },
    interface: { taskHoverAction: 'delete', autoRightSidebarBehavior: false, workMode: 'dev' },
    terminal: { autoCopyOnSelection: false },
    browserPreview: { enabled: true },
    resources: { idleTaskTimeoutMinutes: 30, maxProvisionedTasks: 5 },
  }
}
