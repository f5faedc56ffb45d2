import { expect, test, vi } from 'vitest'

import { HookCore } from './hook-core.ts'

interface Hooks {
  opened: (id: string) => unknown
}

test('a handler is called once however often it is registered, until it is removed', () => {
  const hooks = new HookCore<Hooks>(vi.fn())
  const heard = vi.fn()
  hooks.on('opened', heard)
  const off = hooks.on('opened', heard)
  hooks.callHookBackground('opened', 'a')
  off()
  hooks.callHookBackground('opened', 'b')
  expect(heard.mock.calls).toEqual([['a']])
})

test('in the background every handler runs, and failures are reported, thrown ones too', async () => {
  const onError = vi.fn()
  const hooks = new HookCore<Hooks>(onError)
  const last = vi.fn()
  hooks.on('opened', () => {
    throw new Error('at once')
  })
  hooks.on('opened', () => Promise.reject(new Error('later')))
  hooks.on('opened', last)
  hooks.callHookBackground('opened', 'a')
  expect(last).toHaveBeenCalledWith('a')
  await vi.waitFor(() => expect(onError).toHaveBeenCalledTimes(2))
  expect(onError.mock.calls).toEqual([
    ['opened', { error: 'Error: at once' }],
    ['opened', { error: 'Error: later' }],
  ])
})

test('waiting calls go in order and end at the first failure', async () => {
  const hooks = new HookCore<Hooks>(vi.fn())
  const order: string[] = []
  hooks.on('opened', async () => {
    await Promise.resolve()
    order.push('first')
  })
  hooks.on('opened', () => {
    order.push('second')
    return Promise.reject(new Error('stop'))
  })
  hooks.on('opened', () => order.push('third'))
  await expect(hooks.callHook('opened', 'a')).rejects.toThrow('stop')
  expect(order).toEqual(['first', 'second'])
})
