import { PLATFORM } from '../../core/platform/index.ts'
import type { ProvisionedTask } from '../../stores/tasks/index.ts'

/** On Windows, people also type "\" between folders. On a host it is part of a name, as everywhere else. */
export function typedPath({ workspace }: Pick<ProvisionedTask, 'workspace'>, text: string, system = PLATFORM): string {
  return system === 'win32' && workspace.sshConnectionId === undefined ? text.replaceAll('\\', '/') : text
}
