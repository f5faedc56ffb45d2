export { nextTerminalName, TerminalManagerStore } from './terminal-manager-store.ts'
export { TerminalStore } from './terminal-store.ts'
export { measureDimensions } from './measure.ts'
export {
  getConversationsPaneSize,
  getPaneContainer,
  getTerminalsPaneSize,
  type PaneSizing,
  PaneSizingProvider,
  usePaneSizingContext,
} from './pane-sizing.tsx'
export { DevServerStore, followDevServers, recallDevServers } from './dev-server-store.ts'
