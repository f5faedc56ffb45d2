export { buildAgentCommand, resolveProviderEnv } from './agent-command.ts'
export { buildAgentEnv, buildTerminalEnv } from './session-env.ts'
export { parseArgField, parseCliPrefix } from './shell-words.ts'
export {
  logLocalPtySpawnWarnings,
  resolveLocalPtySpawn,
  type LocalPtySpawnIntent,
  type LocalPtySpawnResolution,
} from './spawn.ts'
export { buildTmuxShellLine, hasTmuxSession, killTmuxSession, makeTmuxSessionName } from './tmux.ts'
