import { act, cleanup, render } from '@testing-library/react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { parseTimestamp, RelativeTime } from './index.ts'
import { toCompactLabel } from './timestamps.ts'

const NOW = Date.UTC(2024, 4, 20, 12)
const SECOND = 1000
const MINUTE = 60 * SECOND
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR

beforeEach(() => vi.useFakeTimers({ now: NOW }))
afterEach(() => {
  cleanup()
  vi.useRealTimers()
})

test.each([
  [-5 * MINUTE, 'now'],
  [59 * SECOND, 'now'],
  [MINUTE, '1m'],
  [HOUR - SECOND, '59m'],
  [HOUR, '1h'],
  [DAY - MINUTE, '23h'],
  [DAY, '1d'],
  [30 * DAY - HOUR, '29d'],
  [30 * DAY, '1mo'],
  [359 * DAY, '11mo'],
  [360 * DAY, '1y'],
  [365 * DAY, '1y'],
  [730 * DAY, '2y'],
])('%i ms ago is %s', (age, label) => {
  expect(toCompactLabel(new Date(NOW - age))).toBe(label)
})

test.each([
  [0, '0 seconds ago'],
  [-SECOND, 'in 1 second'],
  [-(2 * DAY - HOUR), 'in 2 days'],
  [90 * SECOND, '2 minutes ago'],
  [HOUR, '1 hour ago'],
  [344 * DAY, '11 months ago'],
  [346 * DAY, '1 year ago'],
  [700 * DAY, '2 years ago'],
])('%i ms ago is %s in words', (age, label) => {
  const { container } = render(<RelativeTime value={NOW - age} />)
  expect(container.textContent).toBe(label)
})

test.each([
  ['2024-05-01 12:00:00', '2024-05-01T12:00:00.000Z'],
  ['2024-05-01T12:00:00Z', '2024-05-01T12:00:00.000Z'],
  ['2024-05-01T12:00:00+02:00', '2024-05-01T10:00:00.000Z'],
  ['2024-05-01T12:00:00-05:00', '2024-05-01T17:00:00.000Z'],
  ['2024-05-01T12:00:00.123-0500', '2024-05-01T17:00:00.123Z'],
  ['2024-05-01', '2024-05-01T00:00:00.000Z'],
  [NOW, new Date(NOW).toISOString()],
  [' ', undefined],
  [null, undefined],
  ['yesterday', undefined],
  ['version 12', undefined],
  ['2024-13-01 12:00:00', undefined],
  [Number.NaN, undefined],
])('%s is read as %s', (input, iso) => {
  expect(parseTimestamp(input)?.toISOString()).toBe(iso)
})

test('a label updates by itself with each full minute', () => {
  const { container } = render(<RelativeTime value={NOW - 30 * SECOND} compact />)
  const after = (time: number) => {
    act(() => {
      vi.advanceTimersByTime(time)
    })
    return container.textContent
  }
  expect([after(29 * SECOND), after(SECOND), after(MINUTE)]).toEqual(['now', '1m', '2m'])
})
