export { TerminalSearchOverlay } from './terminal-search-overlay.tsx'
export { useTerminalSearch } from './use-terminal-search.ts'
