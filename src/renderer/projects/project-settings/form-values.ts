import type { ProjectSettings } from '#shared/project-settings.ts'

/** The settings in the format of the form, in which every field is set. */
export interface FormValues {
  /** One pattern per line. */
  preservePatterns: string
  worktreeDirectory: string
  defaultBranch: ProjectSettings['defaultBranch']
  remote: string
  shellSetup: string
  tmux: boolean
  scriptSetup: string
  scriptRun: string
  scriptTeardown: string
  customScripts: { name: string; command: string }[]
  provisionCommand: string
  terminateCommand: string
}

export function settingsToForm(settings: ProjectSettings): FormValues {
  const { scripts, workspaceProvider } = settings
  return {
    preservePatterns: settings.preservePatterns.join('\n'),
    worktreeDirectory: settings.worktreeDirectory ?? '',
    defaultBranch: settings.defaultBranch,
    remote: settings.remote ?? '',
    shellSetup: settings.shellSetup ?? '',
    tmux: settings.tmux ?? false,
    scriptSetup: scripts?.setup ?? '',
    scriptRun: scripts?.run ?? '',
    scriptTeardown: scripts?.teardown ?? '',
    customScripts: settings.customScripts ?? [],
    provisionCommand: workspaceProvider?.provisionCommand ?? '',
    terminateCommand: workspaceProvider?.terminateCommand ?? '',
  }
}

export function formToSettings(values: FormValues): ProjectSettings {
  const { provisionCommand, terminateCommand } = values
  return {
    preservePatterns: values.preservePatterns
      .split('\n')
      .map(line => line.trim())
      .filter(Boolean),
    worktreeDirectory: values.worktreeDirectory || undefined,
    defaultBranch: values.defaultBranch,
    remote: values.remote || undefined,
    shellSetup: values.shellSetup || undefined,
    tmux: values.tmux || undefined,
    scripts: { setup: values.scriptSetup, run: values.scriptRun, teardown: values.scriptTeardown },
    customScripts: values.customScripts.filter(({ name, command }) => name.trim() && command.trim()),
    workspaceProvider:
      provisionCommand && terminateCommand ? { type: 'script', provisionCommand, terminateCommand } : undefined,
  }
}
