import { FileSystemError } from './types.ts'

/** Refuses all but files: reading from a pipe, for one, would wait until somebody writes into it. */
export function assertFile(stats: { isDirectory(): boolean; isFile(): boolean }, path: string): void {
  if (stats.isDirectory()) throw new FileSystemError(`Path is a directory: ${path}`, 'IS_DIRECTORY', path)
  if (!stats.isFile()) throw new FileSystemError(`Not a regular file: ${path}`, 'UNKNOWN', path)
}

export function alreadyExists(path: string): FileSystemError {
  return new FileSystemError(`There is already something at ${path}`, 'ALREADY_EXISTS', path)
}
