import type { ProviderCustomConfig } from '#shared/settings.ts'

/** How an agent is started, as the person types it. */
export interface ExecutionForm {
  cli: string
  resumeFlag: string
  /** Separated by blanks, like the next one. */
  defaultArgs: string
  extraArgs: string
  autoApproveFlag: string
  initialPromptFlag: string
  variables: { key: string; value: string }[]
}

const VARIABLE_NAME = /^[A-Za-z_][A-Za-z0-9_]*$/

const words = (text: string) => text.split(/\s+/).filter(Boolean)

export function toForm(config: ProviderCustomConfig): ExecutionForm {
  return {
    cli: config.cli ?? '',
    resumeFlag: config.resumeFlag ?? '',
    defaultArgs: (config.defaultArgs ?? []).join(' '),
    extraArgs: config.extraArgs ?? '',
    autoApproveFlag: config.autoApproveFlag ?? '',
    initialPromptFlag: config.initialPromptFlag ?? '',
    variables: Object.entries(config.env ?? {}).map(([key, value]) => ({ key, value })),
  }
}

/** Returns undefined when everything has its default, so that nothing needs to be stored. */
export function toConfig(form: ExecutionForm, defaults: ProviderCustomConfig): ProviderCustomConfig | undefined {
  const { variables, ...texts } = form
  const initial = toForm(defaults)
  const isDefault = Object.entries(texts).every(([field, text]) => text === initial[field as keyof typeof texts])
  if (isDefault && variables.every(({ key }) => key.trim() === '')) return undefined

  const { cli, resumeFlag, autoApproveFlag, initialPromptFlag } = texts
  const args = words(texts.defaultArgs)
  const env = variables.map(({ key, value }) => [key.trim(), value] as const).filter(([key]) => VARIABLE_NAME.test(key))
  return {
    cli,
    resumeFlag,
    autoApproveFlag,
    initialPromptFlag,
    // Without the empty list, arguments that were cleared would come back.
    defaultArgs: args.length > 0 || defaults.defaultArgs?.length ? args : undefined,
    extraArgs: texts.extraArgs.trim() || undefined,
    env: env.length > 0 ? Object.fromEntries(env) : undefined,
  }
}

/** Whether a variable has a name that no program could read. It is not saved. */
export function isInvalidName(key: string): boolean {
  return key.trim() !== '' && !VARIABLE_NAME.test(key.trim())
}

export function previewCommand(form: ExecutionForm): string {
  const { cli, resumeFlag, defaultArgs, extraArgs, autoApproveFlag, initialPromptFlag } = form
  const parts = [cli, resumeFlag, defaultArgs, extraArgs, autoApproveFlag, initialPromptFlag]
  return [...parts.filter(Boolean), '{prompt}'].join(' ')
}
