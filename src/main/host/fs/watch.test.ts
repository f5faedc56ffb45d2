import { cpSync, mkdirSync, mkdtempSync, readdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import type * as watcher from '@parcel/watcher'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'

import type { WatchEvent } from '#shared/events.ts'

import { expectLogged } from '../../../../tests/support/logs.ts'
import { LocalFileSystem, watchFolder } from './index.ts'
import { watchNatively } from './watch-natively.ts'
import { type WatchFolderOptions } from './watch.ts'

/** Reports an error of the watcher that was started last, as after too many changes at once. */
let fail: (error: Error) => void
vi.mock('@parcel/watcher', async importOriginal => {
  const original = await importOriginal<typeof watcher>()
  const subscribe: typeof watcher.subscribe = (folder, callback, options) => {
    fail = error => callback(error, [])
    return original.subscribe(folder, callback, options)
  }
  return { ...original, subscribe }
})

let base = ''
let root = ''
const open: { close(): void }[] = []

beforeEach(() => {
  base = mkdtempSync(join(tmpdir(), 'tolvan-watch-'))
  // A worktree's own path holds a name that is ignored further down.
  root = join(base, 'worktrees', 'feature')
  mkdirSync(root, { recursive: true })
})
afterEach(() => {
  for (const watch of open.splice(0)) watch.close()
  rmSync(base, { recursive: true, force: true })
})

async function watching(options: Partial<WatchFolderOptions> = {}) {
  const changes: WatchEvent[] = []
  const watch = watchFolder(root, { onChanges: batch => changes.push(...batch), ...options })
  open.push(watch)
  await watch.ready
  return { changes, paths: () => new Set(changes.map(change => change.path)) }
}

/** Creates 40 folders three deep with three files each, and returns the paths of everything in them. */
function makeTree(at: string): string[] {
  for (let i = 0; i < 40; i++) {
    const folder = join(at, `a${i % 4}`, `b${i % 10}`, `c${i}`)
    mkdirSync(folder, { recursive: true })
    for (const name of ['x', 'y', 'z']) writeFileSync(join(folder, name), name)
  }
  return readdirSync(at, { recursive: true }).map(String)
}

test('all files of folders that appear at once are reported, and every later change in them', async () => {
  const { changes, paths } = await watching()
  const elsewhere = join(base, 'elsewhere')
  const inside = makeTree(elsewhere)
  makeTree(join(root, 'made'))
  cpSync(elsewhere, join(root, 'copied'), { recursive: true })
  renameSync(elsewhere, join(root, 'moved'))
  const expected = ['made', 'copied', 'moved'].flatMap(name => [name, ...inside.map(path => `${name}/${path}`)])
  await vi.waitFor(() => expect([...paths()]).toEqual(expect.arrayContaining(expected)))

  renameSync(join(root, 'moved'), join(root, 'again'))
  await vi.waitFor(() => expect([...paths()]).toEqual(expect.arrayContaining(inside.map(path => `again/${path}`))))
  changes.length = 0
  for (const path of inside.filter(name => name.endsWith('x'))) writeFileSync(join(root, 'again', path), 'changed')
  rmSync(join(root, 'made'), { recursive: true })
  await vi.waitFor(() => {
    for (const path of inside.filter(name => name.endsWith('x')))
      expect(changes).toContainEqual({ type: 'modify', entryType: 'file', path: `again/${path}` })
    expect(changes).toContainEqual({ type: 'delete', entryType: 'file', path: 'made' })
  })
  expect([...paths()].filter(path => path.startsWith('moved'))).toEqual([])
})

// On Linux a change can be read as soon as it is made.
test.runIf(process.platform === 'linux')(
  'a file system reports quick changes in one batch, without the output of tools',
  async () => {
    mkdirSync(join(root, 'src/.claude'), { recursive: true })
    mkdirSync(join(root, 'node_modules/lib'), { recursive: true })
    writeFileSync(join(root, 'src/old'), 'old')
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] })
    onTestFinished(() => void vi.useRealTimers())
    const batches: WatchEvent[][] = []
    open.push(new LocalFileSystem(root).watch(batch => batches.push(batch)))
    await watching() // It started later, so the other is ready too.

    for (const path of ['src/old', 'node_modules/lib/index.js', 'src/new', 'src/.claude/settings.json']) {
      writeFileSync(join(root, path), 'new')
      await new Promise(resolve => setImmediate(resolve))
      vi.advanceTimersByTime(90)
    }
    expect(batches).toEqual([])
    vi.advanceTimersByTime(110)
    expect(batches).toEqual([
      [
        { type: 'modify', entryType: 'file', path: 'src/old' },
        { type: 'create', entryType: 'file', path: 'src/new' },
        { type: 'create', entryType: 'file', path: 'src/.claude/settings.json' },
      ],
    ])
  },
)

test('the watcher of macOS and Windows reports the same, also after an error', async () => {
  mkdirSync(join(root, 'build'))
  writeFileSync(join(root, 'old'), 'old')
  symlinkSync(root, join(base, 'link'))
  const touched: string[] = []
  const exceptions = new Set<string>()
  const watch = watchNatively(
    join(base, 'link'),
    {
      ignoredNames: new Set(['build', 'dist']),
      exceptions,
      touch: (path, what) => touched.push(`${path} ${what}`),
      onMissed: () => touched.push('missed'),
    },
    1,
  )
  open.push(watch)
  await watch.ready
  writeFileSync(join(root, 'build/output'), '')
  writeFileSync(join(root, 'dist'), '') // Only a folder of that name is ignored.
  writeFileSync(join(root, 'old'), 'new')
  mkdirSync(join(root, 'folder'))
  const expected = ['dist entry', 'folder entry', 'old content']
  await vi.waitFor(() => expect([...new Set(touched)].toSorted()).toEqual(expected))

  exceptions.add('build')
  await watch.include(['build'])
  writeFileSync(join(root, 'build/tool'), '')
  await vi.waitFor(() => expect(touched).toContain('build/tool entry'))

  expectLogged(/watched anew/)
  for (const name of ['once', 'twice']) {
    touched.length = 0
    fail(new Error('Buffer overflow'))
    await vi.waitFor(() => expect(touched).toContain('missed'))
    writeFileSync(join(root, name), '')
    await vi.waitFor(() => expect(touched).toContain(`${name} entry`))
  }
})

test('what changes before all folders have a watch is reported too', async () => {
  mkdirSync(join(root, 'refs', 'heads'), { recursive: true })
  const paths: string[] = []
  const watch = watchFolder(root, { onChanges: changes => paths.push(...changes.map(({ path }) => path)) })
  open.push(watch)
  writeFileSync(join(root, 'refs', 'heads', 'early'), '')
  await vi.waitFor(() => expect(paths).toContain('refs/heads/early'))
})

test('everything counts as changed when the folder itself is moved away', async () => {
  const { changes } = await watching()
  renameSync(root, join(base, 'moved away'))
  await vi.waitFor(() => expect(changes).toContainEqual({ type: 'missed', entryType: 'directory', path: '' }))
})

test('a folder that is not there cannot be watched', async () => {
  const watch = watchFolder(join(root, 'missing'), { onChanges: () => {} })
  await expect(watch.ready).rejects.toThrow('missing')
  watch.close()
})
