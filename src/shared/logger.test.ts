import { expect, test, vi } from 'vitest'

import { createLogger, resolveLogLevel } from './logger.ts'

test.each([
  [{}, 'warn'],
  [{ envLevel: ' INFO ' }, 'info'],
  [{ envLevel: '', debugFlag: true }, 'debug'],
  [{ envLevel: 'loud', debugFlag: true }, 'debug'],
  [{ envLevel: 'toString' }, 'warn'],
  [{ envLevel: 'warn', debugFlag: true }, 'warn'],
])('%o logs at %s', (options, level) => expect(resolveLogLevel(options)).toBe(level))

test('errors are logged at every level', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  const log = createLogger({ envLevel: 'error' })
  const context = { id: 1 }
  log.warn('no')
  log.error('Store: failed', context)
  expect(warn).not.toHaveBeenCalled()
  expect(error.mock.calls).toEqual([['Store: failed', context]])
})
