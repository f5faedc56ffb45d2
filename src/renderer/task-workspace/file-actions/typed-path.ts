import { PLATFORM } from '../../core/platform/index.ts'

/** The parts of a task that are needed here. */
interface Place {
  readonly workspace: { readonly sshConnectionId: string | undefined }
}

/** On Windows, people also type "\" between folders. On a host it is part of a name, as everywhere else. */
export function typedPath({ workspace }: Place, text: string, system = PLATFORM): string {
  return system === 'win32' && workspace.sshConnectionId === undefined ? text.replaceAll('\\', '/') : text
}
