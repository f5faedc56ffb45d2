export {
  /** @public The library adds how it puts MCP servers and skills into an agent's folder. */
  agentSupport,
} from './agent-support.ts'
export { buildAgentCommand, resolveProviderEnv } from './agent-command.ts'
export { buildTerminalEnv } from './session-env.ts'
export { logLocalPtySpawnWarnings, resolveLocalPtySpawn, type SpawnCommand } from './spawn.ts'
export { buildTmuxShellLine, killTmuxSessionsOf, listTmuxSessions, makeTmuxSessionName, readTmuxPid } from './tmux.ts'
export { endLostPrograms, endUnseenSession } from './lost-programs.ts'
export { LocalConversationProvider } from './local-conversation-provider.ts'
export { SessionGroup, type EndedRun } from './session-group.ts'
export type { ConversationProviderOptions, IConversationProvider, SessionOptions } from './types.ts'
export { SshConversationProvider } from './ssh-conversation-provider.ts'
export { openSsh2Pty } from './ssh-session.ts'
