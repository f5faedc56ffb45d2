export type { FrontendPty } from './frontend-pty.ts'
export { PtySession, type PtySessionStatus } from './pty-session.ts'
export { applyThemeToAll, buildTheme, type TerminalTheme, type ThemeRequest } from './themes.ts'
