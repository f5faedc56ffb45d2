import { FileSystemError } from './types.ts'

/** Refuses all but files: reading from a pipe, for one, would wait until somebody writes into it. */
export function assertFile(stats: { isDirectory(): boolean; isFile(): boolean }, path: string): void {
  if (stats.isDirectory()) throw new FileSystemError(`Path is a directory: ${path}`, 'IS_DIRECTORY', path)
  if (!stats.isFile()) throw new FileSystemError(`Not a regular file: ${path}`, 'UNKNOWN', path)
}

export function alreadyExists(path: string): FileSystemError {
  return new FileSystemError(`There is already something at ${path}`, 'ALREADY_EXISTS', path)
}

/** A link has led into the folder of which git takes what it runs, though the path that was given does not say so. */
export function leadsIntoGit(path: string, realPath: string): boolean {
  const [given, real] = [path, realPath].map(text => text.split(/[\\/]/).includes('.git'))
  return real === true && !given
}

export function leadsOut(path: string, realPath: string): FileSystemError {
  return new FileSystemError(`A link leads out of the folder: ${path} lies at ${realPath}`, 'PATH_ESCAPE', path)
}
