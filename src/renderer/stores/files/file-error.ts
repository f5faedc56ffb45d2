/** How requests for a task's files fail. */
export type FileError = { type: 'not_found' } | { type: 'fs_error'; message: string }

/** For the person. */
export function fileErrorMessage(error: FileError): string {
  return 'message' in error ? error.message.replace(/^\w*Error: /, '') : 'The task is not live'
}
