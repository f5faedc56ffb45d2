export { getDevServers } from './dev-servers.ts'
export { LocalTerminalProvider } from './local-terminal-provider.ts'
export { SshTerminalProvider } from './ssh-terminal-provider.ts'
export type { ITerminalProvider, TerminalProviderOptions } from './types.ts'
