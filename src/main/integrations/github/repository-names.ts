/** Windows keeps these names for devices: a clone there could not have them. */
const RESERVED_NAME = /^(con|prn|aux|nul|(com|lpt)[1-9])$/i

/** Says what is wrong with the name of a new repository, or nothing. */
export function findNameFault(name: string): string | undefined {
  if (!name) return 'Repository name is required'
  if (name.length > 100) return 'Repository name must be 100 characters or fewer'
  if (/[^A-Za-z0-9._-]/.test(name)) {
    return 'Repository name may only contain letters, numbers, hyphens, underscores, and dots'
  }
  if (/^\.+$/.test(name)) return 'Repository name cannot consist entirely of dots'
  if (/^[-._]|[-._]$/.test(name)) return 'Repository name must not start or end with a hyphen, dot, or underscore'
  if (RESERVED_NAME.test(name)) return `"${name}" is a reserved name and cannot be used`
  return undefined
}
