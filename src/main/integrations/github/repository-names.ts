import { isWindowsDeviceName } from '#shared/paths.ts'

/** Returns what is wrong with the name of a new repository, and undefined for a good one. */
export function findNameFault(name: string): string | undefined {
  if (!name) return 'Repository name is required'
  if (name.length > 100) return 'Repository name must be 100 characters or fewer'
  if (/[^A-Za-z0-9._-]/.test(name)) {
    return 'Repository name may only contain letters, numbers, hyphens, underscores, and dots'
  }
  if (/^\.+$/.test(name)) return 'Repository name cannot consist entirely of dots'
  if (/^[-._]|[-._]$/.test(name)) return 'Repository name must not start or end with a hyphen, dot, or underscore'
  // A clone on Windows could not use this name.
  if (isWindowsDeviceName(name)) return `"${name}" is a reserved name and cannot be used`
  return undefined
}
