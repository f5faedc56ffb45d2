import { readFile, stat } from 'node:fs/promises'

import { FileSystemError } from './types.ts'

/** Throws for everything but files. Reading from a pipe, for example, would wait until somebody writes into it. */
export function assertFile(stats: { isDirectory(): boolean; isFile(): boolean }, path: string): void {
  if (stats.isDirectory()) throw new FileSystemError(`Path is a directory: ${path}`, 'IS_DIRECTORY', path)
  if (!stats.isFile()) throw new FileSystemError(`Not a regular file: ${path}`, 'UNKNOWN', path)
}

/** Reads a text that may be a stranger's. Throws if a pipe or a device is in its place, which may never end. */
export async function readTextFile(path: string): Promise<string> {
  assertFile(await stat(path), path)
  return readFile(path, 'utf8')
}

export function alreadyExists(path: string): FileSystemError {
  return new FileSystemError(`There is already something at ${path}`, 'ALREADY_EXISTS', path)
}

/**
 * Whether a link leads into a `.git` folder, where files can make git run programs, although the given path does not
 * show it.
 */
export function leadsIntoGit(path: string, realPath: string): boolean {
  const [given, real] = [path, realPath].map(text => text.split(/[\\/]/).includes('.git'))
  return real === true && !given
}

export function leadsOut(path: string, realPath: string): FileSystemError {
  return new FileSystemError(`A link leads out of the folder: ${path} lies at ${realPath}`, 'PATH_ESCAPE', path)
}
