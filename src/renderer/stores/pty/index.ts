export {
  applyThemeToAll,
  buildTheme,
  defaultFontFamily,
  disposeAllPtys,
  resizeSession,
  resizeTerminal,
  type TerminalTheme,
  type ThemeRequest,
} from './emulators.ts'
export type { FrontendPty } from './frontend-pty.ts'
export { PtySession, type PtySessionStatus } from './pty-session.ts'
