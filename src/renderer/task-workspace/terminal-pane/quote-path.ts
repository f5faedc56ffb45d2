import { PLATFORM, type Platform } from '../../core/platform/index.ts'

/** Quotes a path for the shell of a system. On Windows, paths can't contain double quotes. */
export function quotePath(path: string, platform: Platform = PLATFORM): string {
  return platform === 'win32' ? `"${path}"` : `'${path.replaceAll("'", String.raw`'\''`)}'`
}
