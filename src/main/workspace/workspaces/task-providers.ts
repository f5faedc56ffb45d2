import {
  LocalConversationProvider,
  SshConversationProvider,
  type ConversationProviderOptions,
  type IConversationProvider,
} from '../../agents/sessions/index.ts'
import {
  LocalTerminalProvider,
  SshTerminalProvider,
  type ITerminalProvider,
  type TerminalProviderOptions,
} from '../../agents/terminals/index.ts'
import { openMachine, type WorkspaceType } from './folder.ts'

/** Creates the providers that run a task's agents and terminals on the machine of its folder. */
export function buildTaskProviders(
  type: WorkspaceType,
  task: Omit<ConversationProviderOptions, 'ctx'>,
): { conversations: IConversationProvider; terminals: ITerminalProvider } {
  const options = { ...task, ctx: openMachine(type) }
  return {
    conversations:
      type.kind === 'local'
        ? new LocalConversationProvider(options)
        : new SshConversationProvider({ ...options, proxy: type.proxy, connectionId: type.connectionId }),
    terminals: buildTerminalProvider(type, { ...options, scopeId: task.taskId }),
  }
}

export function buildTerminalProvider(type: WorkspaceType, options: TerminalProviderOptions): ITerminalProvider {
  return type.kind === 'local'
    ? new LocalTerminalProvider(options)
    : new SshTerminalProvider({ ...options, proxy: type.proxy, connectionId: type.connectionId })
}
