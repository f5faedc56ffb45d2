// Written as numbers, since the characters themselves cannot be seen here either.
const MARKS = /[\u061C\u200E\u200F\u202A-\u202E\u2066-\u2069]/g

/**
 * Shows the invisible characters that turn the direction of a text as signs. With them, a file "gpj.exe" can be shown as
 * "exe.jpg". Use this for the names of files and branches, and for titles, which may be a stranger's.
 */
export function withVisibleMarks(name: string): string
export function withVisibleMarks(name?: string | null): string | undefined
export function withVisibleMarks(name?: string | null): string | undefined {
  return name?.replaceAll(MARKS, mark => `[U+${mark.charCodeAt(0).toString(16).toUpperCase().padStart(4, '0')}]`)
}
