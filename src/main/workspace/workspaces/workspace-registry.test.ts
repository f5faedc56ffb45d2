import { expect, test, vi } from 'vitest'

import type { TaskWorkspace } from './types.ts'
import { WorkspaceRegistry, type WorkspaceFactory } from './workspace-registry.ts'

const turn = () => new Promise(setImmediate)

/** Records what happens to the workspaces that it creates. They end only after `mayEnd` resolves. */
function storyteller(mayEnd: () => Promise<unknown> = turn) {
  const story: string[] = []
  const factory =
    (name: string): WorkspaceFactory =>
    async () => {
      story.push(`build ${name}`)
      await turn()
      return {
        workspace: { id: 'w', path: name } as TaskWorkspace,
        start: () => void story.push(`start ${name}`),
        end: async mode => {
          await mayEnd()
          story.push(`${mode} ${name}`)
        },
      }
    }
  return { story, factory }
}

test('a workspace is built for its first holder and ends with its last', async () => {
  const registry = new WorkspaceRegistry()
  const { story, factory } = storyteller()
  const [one, two] = await Promise.all([
    registry.acquire('w', 'p', factory('first')),
    registry.acquire('w', 'p', factory('second')),
  ])
  expect([two, registry.get('w')]).toEqual([one, one])
  await registry.release(one)
  expect(registry.get('w')).toBe(one)
  await registry.release(two, 'detach')
  await registry.release(two)
  expect(registry.get('w')).toBeUndefined()
  expect(story).toEqual(['build first', 'start first', 'detach first'])
})

test('a folder is not used again before everything that ran there has ended', async () => {
  let mayEnd = () => {}
  const registry = new WorkspaceRegistry()
  const { story, factory } = storyteller(() => new Promise<void>(resolve => (mayEnd = resolve)))
  const first = await registry.acquire('w', 'p', factory('first'))
  const released = registry.release(first)
  const second = registry.acquire('w', 'p', factory('second'))
  await turn()
  expect([story, registry.getPlaces(), registry.get('w')]).toEqual([
    ['build first', 'start first'],
    ['w', 'w'],
    undefined,
  ])
  mayEnd()
  await released
  expect((await second).path).toBe('second')
  // This workspace was released already.
  await registry.release(first)
  expect(registry.get('w')).toBe(await second)
  expect(story).toEqual(['build first', 'start first', 'terminate first', 'build second', 'start second'])
})

test('a workspace that cannot be built fails for all callers, and the next call tries again', async () => {
  const registry = new WorkspaceRegistry()
  const broken = vi.fn(() => Promise.reject(new Error('no settings')))
  const asked = [1, 2].map(() => registry.acquire('w', 'p', broken))
  for (const failure of await Promise.allSettled(asked)) expect(failure).toMatchObject({ status: 'rejected' })
  expect(broken).toHaveBeenCalledTimes(1)
  expect(registry.getPlaces()).toEqual([])
  expect((await registry.acquire('w', 'p', storyteller().factory('next'))).path).toBe('next')
})

test('all workspaces of a project end together, also those that are still being built', async () => {
  const registry = new WorkspaceRegistry()
  const { story, factory } = storyteller()
  await registry.acquire('held twice', 'p', factory('a'))
  await registry.acquire('held twice', 'p', factory('a'))
  await registry.acquire('of another', 'q', factory('q'))
  const late = registry.acquire('late', 'p', factory('b'))
  const refused = expect(late).rejects.toThrow('The project was closed')
  await registry.releaseAllForProject('p', 'terminate')
  await refused
  expect(story.filter(line => line.startsWith('terminate')).toSorted()).toEqual(['terminate a', 'terminate b'])
  expect(story).not.toContain('start b')
  expect(registry.getPlaces()).toEqual(['of another'])
})
