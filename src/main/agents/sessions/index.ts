export type { TerminalSize } from '../pty/index.ts'
export { buildAgentCommand, resolveProviderEnv } from './agent-command.ts'
export { buildAgentEnv, buildTerminalEnv } from './session-env.ts'
export { parseArgField, parseCliPrefix } from './shell-words.ts'
export {
  logLocalPtySpawnWarnings,
  resolveLocalPtySpawn,
  type LocalPtySpawnIntent,
  type LocalPtySpawnResolution,
  type SpawnCommand,
} from './spawn.ts'
export { buildTmuxShellLine, hasTmuxSession, killTmuxSession, killTmuxSessionsOf, makeTmuxSessionName } from './tmux.ts'
export { LocalConversationProvider } from './local-conversation-provider.ts'
export { SessionGroup, type EndedRun } from './session-group.ts'
export type { ConversationProviderOptions, IConversationProvider } from './types.ts'
export { SshConversationProvider } from './ssh-conversation-provider.ts'
export { openSsh2Pty, type Ssh2PtySession, type SshSessionConfig } from './ssh-session.ts'
