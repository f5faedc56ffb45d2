export { canResumeById } from './agent-command.ts'
export { agentSupport, type ProjectFolder } from './agent-support.ts'
export { LASTING_MS } from './respawn.ts'
export { buildTerminalEnv } from './session-env.ts'
export { logLocalPtySpawnWarnings, resolveLocalPtySpawn, type SpawnCommand } from './spawn.ts'
export {
  killTmuxSessionsOf,
  killTmuxSessionsOfProject,
  listRecentTmuxSessions,
  listTmuxSessions,
  makeTmuxSessionName,
  readTmuxPid,
  renameTmuxSessions,
} from './tmux.ts'
export { endLostPrograms, endProgramsNamed, endUnseenSession } from './lost-programs.ts'
export { LocalConversationProvider } from './local-conversation-provider.ts'
export { parseCliPrefix } from './shell-words.ts'
export { SessionGroup, type EndedRun } from './session-group.ts'
export {
  findShellSetup,
  withPossibleTmux,
  type ConversationProviderOptions,
  type IConversationProvider,
  type SessionOptions,
  type Trap,
} from './types.ts'
export { SshConversationProvider } from './ssh-conversation-provider.ts'
export { openSsh2Pty } from './ssh-session.ts'
