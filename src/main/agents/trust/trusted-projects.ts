import { log } from '../../core/log/index.ts'
import { ConfigText, isJsonObject } from '../config-files/index.ts'

type Config = Record<string, unknown>

const TRUST = { hasTrustDialogAccepted: true, hasCompletedProjectOnboarding: true }

/** Returns undefined for a configuration that is not valid, which must not be overwritten. */
export function parseConfig(text: string | undefined): ConfigText | undefined {
  try {
    return new ConfigText(text ?? '', 'json')
  } catch (error) {
    const reason = error instanceof TypeError ? 'non-object Claude config root' : 'corrupt Claude config'
    log.warn(`ClaudeTrustService: refusing to overwrite ${reason}`)
    return undefined
  }
}

function projectIn({ projects }: Config, folder: string): Config {
  return isJsonObject(projects) && isJsonObject(projects[folder]) ? projects[folder] : {}
}

/** Whether the folder is trusted, which the program or the person can have said. */
export function isTrusted(config: Config, folder: string): boolean {
  return projectIn(config, folder).hasTrustDialogAccepted === true
}

/** Returns undefined when the folder is trusted already. */
export function withTrustedProject(config: Config, folder: string): Config | undefined {
  const project = projectIn(config, folder)
  if (isTrusted(config, folder) && project.hasCompletedProjectOnboarding === true) return undefined
  const projects = isJsonObject(config.projects) ? config.projects : {}
  return { ...config, projects: { ...projects, [folder]: { ...project, ...TRUST } } }
}

/** Returns undefined when the folder is not trusted. Everything else that the agent knows of the folder stays. */
export function withoutTrustedProject(config: Config, folder: string): Config | undefined {
  if (!isTrusted(config, folder) || !isJsonObject(config.projects)) return undefined
  const { [folder]: _, ...others } = config.projects
  const rest = Object.fromEntries(Object.entries(projectIn(config, folder)).filter(([key]) => !(key in TRUST)))
  return { ...config, projects: Object.keys(rest).length > 0 ? { ...config.projects, [folder]: rest } : others }
}
