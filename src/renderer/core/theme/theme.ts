import { DARK_THEME, LIGHT_THEME, type ThemeId } from '../../../shared/theme.ts'

/** The theme that suits the system's own look. */
export function getSystemTheme(): ThemeId {
  return matchMedia('(prefers-color-scheme: dark)').matches ? DARK_THEME : LIGHT_THEME
}

export function applyTheme(theme: ThemeId): void {
  const { classList } = document.documentElement
  classList.remove(LIGHT_THEME, DARK_THEME)
  classList.add(theme)
}
