/*
 * Replaces the question to a drive by one that the test can hold back, with a clock that it moves
 * by hand, and records which folders were asked about.
 */
import { expect, onTestFinished, test, vi } from 'vitest'

import { driveAnswers } from './drives.ts'

test('a silent drive is asked once for all its folders, and keeps nobody from others', async () => {
  vi.useFakeTimers({ toFake: ['performance'] })
  onTestFinished(() => void vi.useRealTimers())
  const asked: string[] = []
  let answer = () => {}
  let isSilent = false
  const ask = async (folder: string) => {
    asked.push(folder)
    const isNetwork = folder.startsWith('/net')
    if (isNetwork && isSilent) await new Promise<void>(resolve => (answer = resolve))
    return isNetwork ? 1 : 2
  }
  const reach = (folder: string) => driveAnswers(folder, ask)
  // `/net/b` is asked too, since only the answer shows that it shares drive 1 with `/net/a`. The
  // second `/disk` comes within 500 ms and costs no question.
  for (const folder of ['/net/a', '/net/b', '/disk', '/disk']) await reach(folder)
  expect(asked).toEqual(['/net/a', '/net/b', '/disk'])

  isSilent = true
  vi.advanceTimersByTime(1000)
  const done = vi.fn()
  const note = async (folder: string) => {
    await reach(folder)
    done()
  }
  const waiting = ['/net/a', '/net/b', '/net/a'].map(note)
  await reach('/disk')
  vi.advanceTimersByTime(60_000)
  waiting.push(note('/net/b'))
  await reach('/disk')
  // Four calls for the network drive share one pending question, even after a minute, while
  // `/disk` is asked anew each time.
  expect(asked.slice(3)).toEqual(['/net/a', '/disk', '/disk'])
  expect(done).not.toHaveBeenCalled()
  answer()
  await Promise.all(waiting)
  await reach('/net/b')
  expect(asked).toHaveLength(6)
})
