import { delimiter } from 'node:path'

export const APPIMAGE_ENV_KEYS = ['APPDIR', 'APPIMAGE', 'ARGV0', 'CHROME_DESKTOP', 'GSETTINGS_SCHEMA_DIR', 'OWD']
const APPIMAGE_PATH_LIKE_ENV_KEYS = ['PATH', 'LD_LIBRARY_PATH', 'XDG_DATA_DIRS']
/** Where a running AppImage mounts itself. */
const MOUNT_MARKER = '/tmp/.mount_'

/**
 * The environment for other people's programs. An AppImage puts its own libraries and programs ahead of the system's;
 * other programs would load them, and a login shell could even start the AppImage again, without end.
 */
export function buildExternalToolEnv(baseEnv: NodeJS.ProcessEnv = process.env): NodeJS.ProcessEnv {
  const env = { ...baseEnv }
  const appDir = baseEnv.APPDIR
  for (const key of APPIMAGE_ENV_KEYS) delete env[key]
  for (const key of APPIMAGE_PATH_LIKE_ENV_KEYS) {
    const value = env[key]
    if (!value) continue
    const cleaned = stripPathLikeAppImageEntries(value, appDir)
    if (cleaned) env[key] = cleaned
    else delete env[key]
  }
  for (const key of ['PYTHONHOME', 'PYTHONPATH']) {
    if (env[key] && isInsideAppImage(env[key], appDir)) delete env[key]
  }
  return env
}

export function stripPathLikeAppImageEntries(value: string, appDir?: string): string {
  const entries = value.split(delimiter).filter(Boolean)
  if (entries.length === 0) return value
  return entries.filter(entry => !isInsideAppImage(entry, appDir)).join(delimiter)
}

function isInsideAppImage(path: string, appDir: string | undefined): boolean {
  return (!!appDir && path.startsWith(appDir)) || path.includes(MOUNT_MARKER)
}
