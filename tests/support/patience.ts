import { vi } from 'vitest'

import { PATIENCE_MS } from './wait-for.ts'

// Raises the default time limit of `vi.waitFor`, which is one second.
const { waitFor } = vi
vi.waitFor = (check, options = {}) =>
  waitFor(check, typeof options === 'number' ? options : { timeout: PATIENCE_MS, ...options })

if (typeof document !== 'undefined') {
  const { configure } = await import('@testing-library/react')
  configure({ asyncUtilTimeout: PATIENCE_MS })
}
