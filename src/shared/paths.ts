/** Returns the last name of a path with "/" as separator, as used for the files of a task. */
export function lastName(path: string): string {
  return path.slice(path.lastIndexOf('/') + 1)
}

/** Returns the last name of a path of any operating system, which a person may have typed, or an empty text. */
export function basenameFromAnyPath(path: string): string {
  return path.trim().split(/[/\\]/).findLast(Boolean) ?? ''
}

/** Whether two whole paths of any operating system, which a person may have typed, name the same folder. */
export function isSamePath(one: string, other: string): boolean {
  return toPlainPath(one) === toPlainPath(other)
}

function toPlainPath(path: string): string {
  const typed = path.trim()
  // Windows takes both slashes, and ignores case.
  const isWindows = /^([a-z]:|\\\\)/i.test(typed)
  return (isWindows ? typed.replaceAll('\\', '/').toLowerCase() : typed).replace(/\/+$/, '')
}

/** Whether a path is the folder itself or lies in it. */
export function isWithin(path: string, folder: string): boolean {
  return `${path}/`.startsWith(folder.endsWith('/') ? folder : `${folder}/`)
}

/** Windows reserves these names for devices, so no file or folder can have them there. */
export function isWindowsDeviceName(name: string): boolean {
  return /^(con|prn|aux|nul|(com|lpt)[1-9])$/i.test(name)
}
