export { isCalm } from './calm.ts'
export { applyTheme, getSystemTheme, onThemeApplied } from './theme.ts'
export { ThemeProvider, useTheme } from './theme-provider.tsx'
