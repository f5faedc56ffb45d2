import { DARK_THEME, LIGHT_THEME, type ThemeId } from '#shared/theme.ts'

const THEMES: readonly ThemeId[] = [LIGHT_THEME, DARK_THEME]
const systemPrefersDark = matchMedia('(prefers-color-scheme: dark)')
const followers = new Set<() => void>()

/** Returns a stored theme, or null if this version does not know it. */
export function knownTheme(name: string | null | undefined): ThemeId | null {
  return THEMES.find(theme => theme === name) ?? null
}

/** Returns the theme that matches the system's light or dark mode. */
export function getSystemTheme(): ThemeId {
  return systemPrefersDark.matches ? DARK_THEME : LIGHT_THEME
}

export function followSystemTheme(onChange: () => void): () => void {
  systemPrefersDark.addEventListener('change', onChange)
  return () => systemPrefersDark.removeEventListener('change', onChange)
}

/** Returns the theme that the page currently uses, or null before one was applied. */
export function getAppliedTheme(): ThemeId | null {
  const { classList } = document.documentElement
  return THEMES.find(theme => classList.contains(theme)) ?? null
}

export function applyTheme(theme: ThemeId): void {
  if (theme === getAppliedTheme()) return
  const root = document.documentElement
  // Otherwise texts would fade from their old colours on the new background, and be invisible for a moment.
  root.style.setProperty('--motion-quick', '0s')
  root.classList.remove(...THEMES)
  root.classList.add(theme)
  // The system draws the window's title bar in this colour.
  document
    .querySelector('meta[name=theme-color]')
    ?.setAttribute('content', getComputedStyle(root).getPropertyValue('--background'))
  root.style.removeProperty('--motion-quick')
  for (const follow of followers) follow()
}

/** Calls `follow` after each change of the theme. For terminals and editors, which read their colours from the page. */
export function onThemeApplied(follow: () => void): () => void {
  followers.add(follow)
  return () => void followers.delete(follow)
}
