/** The last name of a path with "/" between its names, as the files of a task have it. */
export function lastName(path: string): string {
  return path.slice(path.lastIndexOf('/') + 1)
}

/** The last name of a path of any system, as a person may have typed it; empty where there is none. */
export function basenameFromAnyPath(path: string): string {
  return path.trim().split(/[/\\]/).findLast(Boolean) ?? ''
}

/** Whether a path is the folder's own, or that of something in it. */
export function isWithin(path: string, folder: string): boolean {
  return `${path}/`.startsWith(folder.endsWith('/') ? folder : `${folder}/`)
}

/** Windows keeps these names for devices: no file or folder there can have one. */
export function isWindowsDeviceName(name: string): boolean {
  return /^(con|prn|aux|nul|(com|lpt)[1-9])$/i.test(name)
}
