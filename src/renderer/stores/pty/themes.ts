import type { ITheme } from '@xterm/xterm'

import type { FrontendPty } from './frontend-pty.ts'

export type TerminalTheme = Pick<
  ITheme,
  'background' | 'foreground' | 'cursor' | 'cursorAccent' | 'selectionBackground' | 'selectionForeground'
>

export interface ThemeRequest {
  /** Takes the place of the page's own colours, one by one. */
  override?: TerminalTheme
}

/** Every emulator of the window, in the order in which they were made. */
export const all = new Set<FrontendPty>()

export function buildTheme({ override }: ThemeRequest = {}): TerminalTheme {
  const style = getComputedStyle(document.documentElement)
  const read = (name: string) => style.getPropertyValue(`--xterm-${name}`).trim()
  return {
    background: read('bg'),
    foreground: read('fg'),
    cursor: read('cursor'),
    cursorAccent: read('cursor-accent'),
    selectionBackground: read('selection-bg'),
    selectionForeground: read('selection-fg'),
    ...override,
  }
}

export function applyThemeToAll(request?: ThemeRequest): void {
  const theme = buildTheme(request)
  for (const { terminal } of all) terminal.options.theme = theme
}
