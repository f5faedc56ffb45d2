import { expect, onTestFinished, test, vi } from 'vitest'

import type { GitRefChange, GitWorkspaceChange, WatchEvent } from '#shared/events.ts'

import { type ModelRegistry } from './editor-models.ts'
import { queryClient, wireModelRegistryInvalidation, wireQueryInvalidation } from './index.ts'

const listeners = new Map<string, Set<(data: unknown) => void>>()
vi.stubGlobal('tolvan', {
  eventOn: (channel: string, listen: (data: unknown) => void) => {
    listeners.set(channel, (listeners.get(channel) ?? new Set()).add(listen))
    return () => listeners.get(channel)?.delete(listen)
  },
})
const send = (channel: string, data: unknown) => listeners.get(channel)?.forEach(listen => listen(data))

/** A fake registry that returns one URI for each query, named after the query. */
function listenWith(): { readAgain: () => string[]; stop: () => void } {
  let uris: string[] = []
  const name = (filter: object) => Object.values(filter).map(value => JSON.stringify(value).replaceAll('"', ''))
  const registry: ModelRegistry = {
    findDiskUris: filter => [name(filter).join(' ')],
    findGitUris: filter => [name(filter).join(' ')],
    findFailedUris: () => ['failed'],
    invalidateModel: uri => uris.push(uri),
  }
  const stop = wireModelRegistryInvalidation(registry)
  onTestFinished(stop)
  return { readAgain: () => uris.splice(0), stop }
}

test('a changed file is read again, and changes in git’s own folder are ignored', () => {
  const { readAgain, stop } = listenWith()
  const change = (event: Partial<WatchEvent>) => {
    const events = [{ type: 'modify', entryType: 'file', ...event }]
    send('fs:watch-event', { projectId: 'p', workspaceId: 'w', events })
    return readAgain()
  }
  expect(change({ path: 'src/a.ts' })).toEqual(['w src/a.ts'])
  expect(change({ path: '.gitignore' })).toEqual(['w .gitignore'])
  expect(change({ path: '.github/workflows/ci.yml' })).toEqual(['w .github/workflows/ci.yml'])
  expect(change({ path: '.git/index' })).toEqual([])
  expect(change({ path: 'src', entryType: 'directory', type: 'create' })).toEqual([])
  expect(change({ path: 'lib', oldPath: 'src', entryType: 'directory', type: 'rename' })).toEqual(['w lib', 'w src'])
  expect(change({ path: '', entryType: 'directory', type: 'missed' })).toEqual(['w'])
  stop()
  expect(change({ path: 'src/a.ts' })).toEqual([])
})

test('versions in git are read again when refs change, and HEAD also after a commit', () => {
  const { readAgain } = listenWith()
  const refs = (change: Omit<GitRefChange, 'projectId'>) => {
    send('git:ref-changed', { projectId: 'p', ...change })
    return readAgain()
  }
  const workspace = (kind: GitWorkspaceChange['kind']) => {
    send('git:workspace-changed', { projectId: 'p', workspaceId: 'w', kind })
    return readAgain()
  }
  expect([workspace('index'), workspace('head')]).toEqual([['w staged'], ['w head']])
  const changedRefs: GitRefChange['changedRefs'] = [{ kind: 'tag', name: 'v1' }]
  expect(refs({ kind: 'local-refs', changedRefs })).toEqual(['p {kind:tag,name:v1}', 'p head'])
  expect(refs({ kind: 'remote-refs' })).toEqual(['p branch'])
  expect(refs({ kind: 'config' })).toEqual([])
})

test('lists of commits and pull requests are loaded again after their events', () => {
  wireQueryInvalidation()
  const keys = [
    ['pull-requests', 'p', 'url', 'open'],
    ['pull-requests', 'p', 'other'],
    ['w', 'pr-commits', 'abc'],
    ['w', 'local-commits'],
  ]
  for (const key of keys) queryClient.setQueryData(key, [])
  const stale = () => {
    const flags = keys.map(key => queryClient.getQueryState(key)?.isInvalidated)
    for (const key of keys) queryClient.setQueryData(key, [])
    return flags
  }
  send('pr:sync-progress', { remoteUrl: 'url', status: 'error' })
  expect(stale()).toEqual([false, false, false, false])
  send('pr:sync-progress', { remoteUrl: 'url', status: 'done' })
  expect(stale()).toEqual([true, false, false, false])
  send('git:ref-changed', { projectId: 'p', kind: 'remote-refs' })
  expect(stale()).toEqual([false, false, true, false])
  send('git:workspace-changed', { projectId: 'p', workspaceId: 'w', kind: 'head' })
  expect(stale()).toEqual([false, false, false, true])
})

test('a setting is loaded again after a change that was made elsewhere', () => {
  wireQueryInvalidation()
  const keys = ['theme', 'tasks'].map(key => ['appSettings', key, 'meta'])
  for (const key of keys) queryClient.setQueryData(key, {})
  send('setting:changed', { key: 'theme' })
  expect(keys.map(key => queryClient.getQueryState(key)?.isInvalidated)).toEqual([true, false])
})

test('agents for MCP servers are listed again when one is found on this machine', () => {
  wireQueryInvalidation()
  const queryKey = ['mcp', 'providers']
  queryClient.setQueryData(queryKey, [])
  const isStale = () => queryClient.getQueryState(queryKey)?.isInvalidated
  send('dependency:status-updated', { id: 'codex', connectionId: 'box' })
  expect(isStale()).toBe(false)
  send('dependency:status-updated', { id: 'codex' })
  expect(isStale()).toBe(true)
})

test('failed reads are retried when a host is connected again', async () => {
  const { readAgain } = listenWith()
  const keys = [['unanswered'], ['answered']]
  await queryClient.prefetchQuery({ queryKey: keys[0]!, queryFn: () => Promise.reject(new Error('away')) })
  queryClient.setQueryData(keys[1]!, [])
  send('ssh:connection-event', { connectionId: 'box', type: 'reconnecting' })
  expect(readAgain()).toEqual([])
  send('ssh:connection-event', { connectionId: 'box', type: 'reconnected' })
  expect(readAgain()).toEqual(['failed'])
  expect(keys.map(key => queryClient.getQueryState(key)?.isInvalidated)).toEqual([true, false])
})
