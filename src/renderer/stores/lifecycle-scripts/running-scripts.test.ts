import { autorun } from 'mobx'
import { expect, test, vi } from 'vitest'

import { RunningScripts } from './running-scripts.ts'

test('a script counts as running from the click on, and no longer once it was stopped', async () => {
  const scripts = new RunningScripts(async () => [])
  const stop = autorun(() => void scripts.has('run'))
  let answer = () => {}
  void scripts.add('run', new Promise<void>(resolve => (answer = resolve)))
  await Promise.resolve()
  expect(scripts.has('run')).toBe(true)
  answer()
  await vi.waitFor(() => expect(scripts.has('run')).toBe(false))
  await scripts.add('run', Promise.reject(new Error('It has no terminal')))
  expect(scripts.has('run')).toBe(false)
  stop()
})
