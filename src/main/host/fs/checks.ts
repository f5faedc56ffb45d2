import { getSystemErrorMessage } from 'node:util'

import { errorMessage } from '#shared/error-message.ts'

import { FileSystemError } from './types.ts'

/** Throws for everything but files. Reading from a pipe, for example, would wait until somebody writes into it. */
export function assertFile(stats: { isDirectory(): boolean; isFile(): boolean }, path: string): void {
  if (stats.isDirectory()) throw new FileSystemError(`Path is a directory: ${path}`, 'IS_DIRECTORY', path)
  if (!stats.isFile()) throw new FileSystemError(`Not a regular file: ${path}`, 'UNKNOWN', path)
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

/**
 * Such as "no space left on device". The system's own errors also have a code, and name the call and the path. Those that
 * Node.js makes itself for a copy do so too, but have positive numbers and the reason apart.
 */
export function reasonOf(error: unknown): string {
  const { errno, info } = error as NodeJS.ErrnoException & { info?: { message?: string } }
  if (errno !== undefined && errno < 0) return getSystemErrorMessage(errno)
  return info?.message ?? errorMessage(error)
}
