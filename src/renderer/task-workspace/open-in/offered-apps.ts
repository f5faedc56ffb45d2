import {
  getResolvedLabel,
  isValidOpenInAppId,
  OPEN_IN_APPS,
  type OpenInAppDefinition,
  type OpenInAppId,
  type OpenInPlatform,
} from '#shared/open-in-apps.ts'

interface Circumstances {
  platform: string
  /** Whether each program is installed, by its id. Undefined while loading. */
  availability: Record<string, boolean> | undefined
  settings: { default: string; hidden: string[] } | undefined
  /** Whether the folder is on an SSH host. */
  isRemote: boolean
}

export interface OfferedApp {
  id: OpenInAppId
  label: string
  iconPath: string
  invertInDark: boolean
  isReady: boolean
}

/** Returns the programs that can open a folder, with the person's preferred one first. */
export function offeredApps({ platform, availability, settings, isRemote }: Circumstances): OfferedApp[] {
  const isLoading = !availability || !settings
  const isOffered = ({ id, hideIfUnavailable, supportsRemote }: OpenInAppDefinition) => {
    if (isRemote && !supportsRemote) return false
    if (isLoading) return !hideIfUnavailable || availability?.[id] === true
    return availability[id] === true && !settings.hidden.includes(id)
  }
  const apps = OPEN_IN_APPS.filter(isOffered).map(app => ({
    id: app.id,
    label: getResolvedLabel(app, platform),
    iconPath: app.platforms[platform as OpenInPlatform]?.iconPath ?? app.iconPath,
    invertInDark: app.invertInDark === true,
    isReady: !isLoading || availability?.[app.id] === true,
  }))
  const preferred = isValidOpenInAppId(settings?.default) ? settings.default : undefined
  return [...apps.filter(({ id }) => id === preferred), ...apps.filter(({ id }) => id !== preferred)]
}
