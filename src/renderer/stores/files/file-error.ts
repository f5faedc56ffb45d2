/** The errors of requests for a task's files. */
export type FileError = { type: 'not_found' } | { type: 'fs_error'; message: string }

/** Returns the message that is shown to the person. */
export function fileErrorMessage(error: FileError): string {
  return 'message' in error ? error.message.replace(/^\w*Error: /, '') : 'The task is not live'
}
