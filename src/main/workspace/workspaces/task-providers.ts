import {
  LocalConversationProvider,
  SshConversationProvider,
  type ConversationProviderOptions,
  type IConversationProvider,
} from '../../agents/sessions/index.ts'
import { LocalTerminalProvider, SshTerminalProvider, type ITerminalProvider } from '../../agents/terminals/index.ts'
import type { IExecutionContext } from '../../host/exec/index.ts'
import { openMachine, type WorkspaceType } from './folder.ts'
import type { TaskEnv } from './task-env.ts'

interface ProviderOptions extends TaskEnv, Pick<ConversationProviderOptions, 'writeOwnFiles'> {
  projectId: string
  taskId: string
  taskPath: string
}

/** What runs a task's agents and terminals, on the machine of its folder. */
export function buildTaskProviders(
  type: WorkspaceType,
  options: ProviderOptions,
): { conversations: IConversationProvider; terminals: ITerminalProvider } {
  const ctx = openMachine(type)
  return {
    conversations:
      type.kind === 'local'
        ? new LocalConversationProvider({ ...options, ctx })
        : new SshConversationProvider({ ...options, ctx, proxy: type.proxy }),
    terminals: buildTerminalProvider(type, { ...options, scopeId: options.taskId }, ctx),
  }
}

/** `scopeId` is a task's id, or a workspace's for its scripts. */
export function buildTerminalProvider(
  type: WorkspaceType,
  options: TaskEnv & { projectId: string; scopeId: string; taskPath: string },
  ctx: IExecutionContext,
): ITerminalProvider {
  return type.kind === 'local'
    ? new LocalTerminalProvider({ ...options, ctx })
    : new SshTerminalProvider({ ...options, ctx, proxy: type.proxy, connectionId: type.connectionId })
}
