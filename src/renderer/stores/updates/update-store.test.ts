import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'

import { connectMainProcess } from '../../core/rpc/testing.ts'
import { toastManager } from '../../core/toast/toast.ts'
import { UpdateStore } from './update-store.ts'

const updateInfo = { version: '2.0.0' }
const state = { status: 'idle', updatesItself: true, currentVersion: '1.0.0' } as const

const main = connectMainProcess()
const addToast = vi.spyOn(toastManager, 'add')
beforeEach(() => {
  localStorage.clear()
  addToast.mockClear()
  main.answers['update.getState'] = () => ({ success: true, data: state })
  main.answers['update.check'] = () => ({ success: true, result: null })
})

test('the store shows what the main process reports', async () => {
  const store = new UpdateStore()
  store.start()
  await vi.waitFor(() => expect(main.asked('update.check')).toHaveLength(1))
  expect(store.currentVersion).toBe('1.0.0')
  const progress = { percent: 41.7, transferred: 417, total: 1000, bytesPerSecond: 10 }
  const steps: [string, unknown, string, boolean, string][] = [
    ['checking', undefined, 'checking', false, ''],
    ['available', { version: '2.0.0', updateInfo }, 'available', true, ''],
    ['downloading', { version: '2.0.0' }, 'downloading', true, '0%'],
    ['progress', progress, 'downloading', true, '42%'],
    ['downloaded', { version: '2.0.0' }, 'downloaded', true, ''],
    ['installing', undefined, 'installing', false, ''],
    ['error', { message: 'No' }, 'error', false, ''],
    ['not-available', undefined, 'not-available', false, ''],
  ]
  for (const [event, data, ...expected] of steps) {
    main.tell(`update:${event}`, data)
    expect([store.state.status, store.hasUpdate, store.progressLabel], event).toEqual(expected)
  }
})

test('the person is told of a new version once in six hours', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  new UpdateStore().start()
  const toasts = (version: string) => {
    addToast.mockClear()
    main.tell('update:available', { version, updateInfo })
    return addToast.mock.calls.map(([{ description }]) => description)
  }
  expect(toasts('2.0.0')).toEqual(['Version 2.0.0 is ready. Go to Settings to upgrade.'])
  vi.advanceTimersByTime(5 * 3_600_000)
  expect(toasts('2.0.0')).toEqual([])
  expect(toasts('2.0.1')).toHaveLength(1)
  vi.advanceTimersByTime(6 * 3_600_000)
  expect(toasts('2.0.1')).toHaveLength(1)
  localStorage.setItem('tolvan:update:lastNotified', 'not JSON')
  expect(toasts('2.0.1')).toHaveLength(1)
})

test('each request that fails ends as an error, and a check disturbs no update that is under way', async () => {
  const store = new UpdateStore()
  await store.check()
  expect(store.state).toEqual({ status: 'idle' })

  main.answers['update.check'] = () => ({ success: false, error: 'The feed is gone' })
  await store.check()
  expect(store.state).toEqual({ status: 'error', message: 'The feed is gone' })
  main.answers['update.download'] = () => Promise.reject(new Error('The window is closing'))
  await store.download()
  expect(store.state).toEqual({ status: 'error', message: 'Failed to download update' })
  main.answers['update.quitAndInstall'] = () => ({ success: false, error: '' })
  await store.install()
  expect(store.state).toEqual({ status: 'error', message: 'Failed to install update' })

  store.state = { status: 'downloaded' }
  const { release } = main.hold('update.check')
  const check = store.check()
  expect(store.state).toEqual({ status: 'downloaded' })
  release()
  await check
})
