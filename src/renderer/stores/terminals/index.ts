export { TerminalManagerStore } from './terminal-manager-store.ts'
export { TerminalStore } from './terminal-store.ts'

export { PaneSizingProvider, usePaneSizingContext } from './pane-sizing.tsx'
export { DevServerStore, followDevServers, recallDevServers } from './dev-server-store.ts'
