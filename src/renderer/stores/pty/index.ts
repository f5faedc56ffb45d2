export { buildTheme, disposeAllPtys, fontStack, resizeSession, type TerminalTheme } from './emulators.ts'
export type { FrontendPty } from './frontend-pty.ts'
export { PtySession } from './pty-session.ts'
