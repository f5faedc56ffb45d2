import { expect, test, vi } from 'vitest'

import { createRPCClient } from './client.ts'

test('a call sends one request on its channel, with its arguments in order', async () => {
  const invoke = vi.fn(() => Promise.resolve('task'))
  const client = createRPCClient<{ tasks: { createTask: (a: string, b?: number) => string } }>(invoke)
  await expect(client.tasks.createTask('a', undefined)).resolves.toBe('task')
  expect(invoke.mock.calls).toEqual([['tasks.createTask', 'a', undefined]])
})

test('neither the client nor a namespace looks like a promise', async () => {
  const invoke = vi.fn(() => Promise.resolve())
  const client = createRPCClient<{ tasks: Record<string, () => void> }>(invoke)
  await expect(Promise.resolve(client)).resolves.toBe(client)
  await expect(Promise.resolve(client.tasks)).resolves.toBeTypeOf('object')
  expect(invoke).not.toHaveBeenCalled()
})
