import { onThemeApplied } from '../../core/theme/index.ts'
import type { Monaco } from '../models/index.ts'
import { applyMonacoTheme } from './theme.ts'

let loading: Promise<Monaco> | undefined

/** Fetches the code editor when somebody first needs it. After a failure the next one who asks tries again. */
export function loadMonaco(): Promise<Monaco> {
  loading ??= load()
  loading.catch(() => (loading = undefined))
  return loading
}

async function load(): Promise<Monaco> {
  const monaco = await import('./monaco.ts')
  applyMonacoTheme(monaco)
  onThemeApplied(() => applyMonacoTheme(monaco))
  return monaco
}
