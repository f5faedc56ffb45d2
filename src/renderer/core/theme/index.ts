export { isCalm } from './calm.ts'
export { onThemeApplied } from './theme.ts'
export { ThemeProvider, useTheme } from './theme-provider.tsx'
