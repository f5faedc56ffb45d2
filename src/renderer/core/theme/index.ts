export { applyTheme, getSystemTheme } from './theme.ts'
