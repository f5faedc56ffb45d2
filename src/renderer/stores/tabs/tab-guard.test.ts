import { expect, onTestFinished, test, vi } from 'vitest'

import { TabGuard } from './tab-guard.ts'

test('the tab that was shown last is to blame when the window ends without a farewell', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const start = () => {
    const guard = new TabGuard()
    return { guard, blamed: ['a', 'b'].filter(id => guard.hasStoppedWindow(id)) }
  }
  const { guard } = start()
  guard.watch('a')
  vi.advanceTimersByTime(5000)
  guard.watch('b')
  const next = start()
  expect(next.blamed).toEqual(['b'])

  next.guard.watch('a')
  vi.advanceTimersByTime(20_000)
  expect(start().blamed).toEqual([])

  next.guard.watch('a')
  dispatchEvent(new Event('pagehide'))
  expect(start().blamed).toEqual([])
})
