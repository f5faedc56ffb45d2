import { DARK_THEME, LIGHT_THEME, type ThemeId } from '#shared/theme.ts'

const THEMES: readonly ThemeId[] = [LIGHT_THEME, DARK_THEME]
const systemPrefersDark = matchMedia('(prefers-color-scheme: dark)')
const followers = new Set<() => void>()

/** A stored theme, or null where this version knows no such theme. */
export function knownTheme(name: string | null | undefined): ThemeId | null {
  return THEMES.find(theme => theme === name) ?? null
}

/** The theme that suits the system's own look. */
export function getSystemTheme(): ThemeId {
  return systemPrefersDark.matches ? DARK_THEME : LIGHT_THEME
}

export function followSystemTheme(onChange: () => void): () => void {
  systemPrefersDark.addEventListener('change', onChange)
  return () => systemPrefersDark.removeEventListener('change', onChange)
}

/** The theme in which the page is drawn, or null before there is one. */
export function getAppliedTheme(): ThemeId | null {
  const { classList } = document.documentElement
  return THEMES.find(theme => classList.contains(theme)) ?? null
}

export function applyTheme(theme: ThemeId): void {
  if (theme === getAppliedTheme()) return
  const root = document.documentElement
  root.classList.remove(...THEMES)
  root.classList.add(theme)
  // The window's own bar is drawn by the system, in the colour that the page names here.
  document
    .querySelector('meta[name=theme-color]')
    ?.setAttribute('content', getComputedStyle(root).getPropertyValue('--background'))
  for (const follow of followers) follow()
}

/** Calls back after each change of the theme: for terminals and editors, which take their colours from the page. */
export function onThemeApplied(follow: () => void): () => void {
  followers.add(follow)
  return () => void followers.delete(follow)
}
