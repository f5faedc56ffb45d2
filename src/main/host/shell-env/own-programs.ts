import { posix } from 'node:path'

/**
 * Adds `~/.local/bin` to a `PATH`. Most agents install themselves there, but many systems only add it at the next login,
 * or never.
 */
export function withOwnPrograms(path: string, home: string, { join, delimiter } = posix): string {
  const own = join(home, '.local', 'bin')
  const folders = path.split(delimiter).filter(Boolean)
  return folders.includes(own) ? path : [...folders, own].join(delimiter)
}
