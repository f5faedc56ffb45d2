import { log } from '../../core/log/index.ts'
import { isJsonObject } from '../config-files/index.ts'

type Config = Record<string, unknown>

/** Returns undefined for a configuration that is not valid, which must not be overwritten. */
export function parseConfig(text: string | undefined): Config | undefined {
  if (!text?.trim()) return {}
  try {
    const config: unknown = JSON.parse(text)
    if (isJsonObject(config)) return config
    log.warn('ClaudeTrustService: refusing to overwrite non-object Claude config root')
  } catch (error) {
    log.warn('ClaudeTrustService: refusing to overwrite corrupt Claude config', { error: String(error) })
  }
  return undefined
}

/** Returns undefined when the folder is trusted already. */
export function withTrustedProject(config: Config, folder: string): Config | undefined {
  const projects = isJsonObject(config.projects) ? config.projects : {}
  const project = isJsonObject(projects[folder]) ? projects[folder] : {}
  if (project.hasTrustDialogAccepted === true && project.hasCompletedProjectOnboarding === true) return undefined
  const trusted = { ...project, hasTrustDialogAccepted: true, hasCompletedProjectOnboarding: true }
  return { ...config, projects: { ...projects, [folder]: trusted } }
}
