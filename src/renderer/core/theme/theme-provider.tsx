import { createContext, use, useLayoutEffect, useMemo, useSyncExternalStore, type ReactNode } from 'react'

import { DARK_THEME, LIGHT_THEME, type ThemeId } from '#shared/theme.ts'

import { useAppSettingsKey } from '../settings/index.ts'
import { applyTheme, followSystemTheme, getAppliedTheme, getSystemTheme, knownTheme } from './theme.ts'

/** The page's first script reads this copy, long before the settings have loaded. */
const COPY_KEY = 'tolvan-theme'

interface Theme {
  /** The theme that the person chose, or null to follow the system. */
  theme: ThemeId | null
  effectiveTheme: ThemeId
  setTheme: (theme: ThemeId | null) => void
  toggleTheme: () => void
}

const ThemeContext = createContext<Theme | null>(null)

function keepCopy(theme: ThemeId | null): void {
  try {
    localStorage.setItem(COPY_KEY, JSON.stringify(theme))
  } catch {
    // Without the copy, the next start shows the system's theme until the settings have loaded.
  }
}

export function ThemeProvider({ children }: { children: ReactNode }) {
  const { value, isLoading, update: setTheme } = useAppSettingsKey('theme')
  const theme = knownTheme(value)
  const systemTheme = useSyncExternalStore(followSystemTheme, getSystemTheme)
  const effectiveTheme = theme ?? ((isLoading && getAppliedTheme()) || systemTheme)

  useLayoutEffect(() => {
    if (isLoading) return
    applyTheme(effectiveTheme)
    keepCopy(theme)
  }, [isLoading, theme, effectiveTheme])

  const context = useMemo(
    () => ({
      theme,
      effectiveTheme,
      setTheme,
      toggleTheme: () => setTheme(effectiveTheme === LIGHT_THEME ? DARK_THEME : LIGHT_THEME),
    }),
    [theme, effectiveTheme, setTheme],
  )
  return <ThemeContext value={context}>{children}</ThemeContext>
}

export function useTheme(): Theme {
  const theme = use(ThemeContext)
  if (!theme) throw new Error('useTheme must be used within a ThemeProvider')
  return theme
}
