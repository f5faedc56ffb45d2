export { buildTheme, disposeAllPtys, fontStack, resizeSession, tellColours, type TerminalTheme } from './emulators.ts'
export type { FrontendPty } from './frontend-pty.ts'
export { PtySession } from './pty-session.ts'
