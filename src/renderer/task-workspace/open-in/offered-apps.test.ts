import { expect, test } from 'vitest'

import { offeredApps } from './offered-apps.ts'

const settings = { default: 'terminal', hidden: ['finder'] }
const availability = { finder: true, terminal: true, zed: true, vscode: true, cursor: false, pycharm: false }
const labels = (change: object) =>
  offeredApps({ platform: 'linux', availability, settings, isRemote: false, ...change }).map(({ label }) => label)

test('installed programs are offered with the chosen one first, and without hidden ones', () => {
  expect(labels({})).toEqual(['Terminal', 'VS Code', 'Zed'])
  expect(labels({ settings: { default: 'zed', hidden: [] } })).toEqual(['Zed', 'Files', 'VS Code', 'Terminal'])
  expect(labels({ settings: { default: 'gone', hidden: [] }, platform: 'win32' })[0]).toBe('Explorer')
  expect(labels({ availability: {} })).toEqual([])
})

test('for a folder on an SSH host, only programs that support it are offered', () => {
  expect(labels({ isRemote: true })).toEqual(['Terminal', 'VS Code'])
})

test('all programs are disabled until the installed ones are known', () => {
  const apps = offeredApps({ platform: 'linux', availability: undefined, settings, isRemote: false })
  expect(apps.some(app => app.isReady)).toBe(false)
  expect(apps.map(({ id }) => id)).not.toContain('pycharm')
  expect(apps[0]?.id).toBe('terminal')
})
