/*
 * Tests the controller for file requests against real temporary folders, with the lookup of
 * workspaces and tasks replaced by spies. Before a test runs, the database is fresh and the map of
 * open workspaces gets two local folders and one on an SSH host. The controller finds these
 * through the mocked registry, so a test can replace a workspace by changing the map. Results are
 * checked in three places: the answer of the request, the files on disk, and the events recorded
 * by the spy on the emitter.
 */
import { mkdir, mkdtemp, readdir, readFile, readlink, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import type { EventDescriptor } from '#shared/event-emitter.ts'

import { expectLogged } from '../../../../tests/support/logs.ts'
import { db, run } from '../../core/db/index.ts'
import { freshDatabase } from '../../core/db/testing.ts'
import { events } from '../../core/events/index.ts'
import { endWatching } from '../../host/file-watches/index.ts'
import type { FileWatcher, IFileSystem } from '../../host/fs/index.ts'
import { SshClientProxy } from '../../host/ssh/index.ts'
import { taskManager } from '../../workspace/tasks/index.ts'
import { openFolder, workspaceRegistry, type Folder, type TaskWorkspace } from '../../workspace/workspaces/index.ts'
import { filesController as files } from './index.ts'

/**
 * Vitest moves the mock below above the imports, so its factory can only use a variable that is
 * hoisted too.
 */
const pageGone = vi.hoisted(() => [] as (() => void)[])
// Keeps the real events module except for the hook on a page's end. The callbacks are collected
// here, so a test can play the end of the page by calling them.
vi.mock(import('../../core/events/index.ts'), async original => ({
  ...(await original()),
  onPageGone: callback => void pageGone.push(callback),
}))

let root = ''
/** The open workspaces by their ids. A task's workspace has the task's id. */
const open = new Map<string, { path: string } & Pick<Folder, 'fs' | 'git'>>()
/**
 * The spy has no implementation of its own, so events still go out as usual while their payloads
 * are recorded.
 */
const sent = vi.spyOn(events, 'emit')
/**
 * Returns the payloads of one event in the order in which they were sent, and an empty list if
 * there were none.
 */
const sentOn = (name: string) =>
  (sent.mock.calls as [EventDescriptor<unknown>, unknown][]).flatMap(([event, data]) =>
    event.name === name ? [data] : [],
  )

vi.spyOn(workspaceRegistry, 'get').mockImplementation(id => open.get(id) as TaskWorkspace | undefined)
// The task "starting" has no entry in the map of open workspaces, so it stands for a task that is
// active before its workspace is there.
vi.spyOn(taskManager, 'getActiveTaskIds').mockImplementation(id => (id === 'p' ? ['t2', 't1', 'starting'] : []))
vi.spyOn(taskManager, 'getWorkspaceId').mockImplementation(taskId => taskId)

beforeEach(freshDatabase)
beforeEach(async () => {
  // Forgets the calls of the test before but keeps the spy. Otherwise the exact lists and counts
  // of events below would include old ones.
  sent.mockClear()
  root = await mkdtemp(join(tmpdir(), 'tolvan-handlers-'))
  for (const id of ['t1', 't2']) {
    const path = join(root, id)
    await mkdir(path)
    open.set(id, { path, ...openFolder({ kind: 'local' }, path) })
  }
  // Nothing here connects the proxy. The tests use this workspace just for requests that are
  // refused.
  const host = { kind: 'ssh', proxy: new SshClientProxy(), connectionId: 'host' } as const
  open.set('remote', { path: '/srv', ...openFolder(host, '/srv') })
})
afterEach(() => rm(root, { recursive: true }))

test('requests reach the files of an open workspace and say what failed', async () => {
  // The folder "in" does not exist yet, so writing has to create it.
  expect(await files.writeFile('p', 't1', 'in/a.txt', 'text')).toEqual({
    success: true,
    data: { success: true, bytesWritten: 4 },
  })
  expect(await files.mkdir('p', 't1', 'deep/er')).toEqual({ success: true, data: {} })
  // A missing file is a valid answer when asking for its state, but an error when reading it.
  expect(await files.statFile('p', 't1', 'missing')).toEqual({ success: true, data: { entry: null } })
  expect(await files.readFile('p', 't1', 'missing')).toEqual({
    success: false,
    error: { type: 'fs_error', message: 'File not found: missing' },
  })
  // The outer success says that the request was handled, the inner one whether the file was
  // removed.
  expect(await files.removeFile('p', 't1', 'missing')).toEqual({
    success: true,
    data: { success: false, error: 'File not found: missing' },
  })
  const notFound = {
    success: false,
    error: { type: 'not_found', entity: 'filesystem', message: 'The task is not live.' },
  }
  expect(await files.readFile('p', 'closed', 'a')).toEqual(notFound)
  expect(await files.watchSetPaths('p', 'closed', [''])).toEqual(notFound)
  expect(await files.saveAttachment('p', 'remote', '/a.png')).toEqual({
    success: false,
    error: { type: 'fs_error', message: 'This is not possible with files on an SSH host.' },
  })
})

test('moving a file never replaces another', async () => {
  await files.writeFile('p', 't1', 'a', 'a')
  await files.writeFile('p', 't1', 'b', 'b')
  expect(await files.renameFile('p', 't1', 'a', 'b')).toMatchObject({ success: false })
  expect(await readFile(join(root, 't1/b'), 'utf8')).toBe('b')
  expect(await files.renameFile('p', 't1', 'a', 'c')).toEqual({ success: true, data: {} })
  expect(await files.renameFile('p', 't1', 'c', 'new/folder/c')).toEqual({ success: true, data: {} })
  expect(await readFile(join(root, 't1/new/folder/c'), 'utf8')).toBe('a')
  // Neither a folder moved into itself nor a missing source may leave new folders behind, which
  // the count below would reveal.
  for (const [from, to] of [
    ['new', 'new/inside/itself'],
    ['missing', 'other/missing'],
  ] as const)
    expect(await files.renameFile('p', 't1', from, to)).toMatchObject({ success: false })
  // These are b, new, new/folder and new/folder/c.
  expect(await readdir(join(root, 't1'), { recursive: true })).toHaveLength(4)
})

test('a new file or folder never replaces an existing one', async () => {
  await files.writeFile('p', 't1', 'a', 'a')
  await files.writeFile('p', 't1', 'b', 'b')
  const refused = { success: false, error: { message: expect.stringContaining('already something at b') } }
  // The four requests are started together and all aim at b, which must keep its text.
  const taken = [
    files.createFile('p', 't1', 'b'),
    files.mkdir('p', 't1', 'b'),
    files.copyPath('p', 't1', 'a', 'b'),
    files.importLocalPath('p', 't1', join(root, 't1/a'), 'b'),
  ]
  for (const answer of await Promise.all(taken)) expect(answer).toMatchObject(refused)
  expect(await readFile(join(root, 't1/b'), 'utf8')).toBe('b')
  expect(await files.createFile('p', 't1', 'docs/new')).toEqual({ success: true, data: {} })
  expect(await readFile(join(root, 't1/docs/new'), 'utf8')).toBe('')
})

test('a folder is not copied into itself', async () => {
  await files.mkdir('p', 't1', 'docs')
  const [from, to] = [join(root, 't1/docs'), join(root, 't1/docs/copy')]
  expect(await files.copyPath('p', 't1', 'docs', 'docs/copy')).toEqual({
    success: false,
    error: { type: 'fs_error', message: `Cannot copy ${from} to a subdirectory of self ${to}.` },
  })
})

test('a refused write is announced', async () => {
  expectLogged(/Failed to create directory/)
  // This is a plain file, so no folder can be created in its place for the next write.
  await files.writeFile('p', 't1', 'file', '')
  const message = `Failed to create directory: ${join(root, 't1/file')}`
  expect(await files.writeFile('p', 't1', 'file/below', '')).toEqual({
    success: false,
    error: { type: 'fs_error', message },
  })
  // The root is the id of the project, not a path. The relative path names the file that was
  // wanted, while the message names the folder that failed.
  expect(sentOn('plan:event')).toEqual([{ type: 'write_blocked', root: 'p', relPath: 'file/below', message }])
})

test('the open workspaces of a project are named by their tasks', () => {
  run(db.insertInto('projects').values({ id: 'p', name: 'p', path: '/p' }))
  run(db.insertInto('tasks').values({ id: 't1', project_id: 'p', name: 'Fix login', status: 'todo' }))
  // The order is that of the active tasks. Without a row in the database, t2 goes by its id, and
  // "starting" is left out.
  expect(files.listProjectWorkspaces('p')).toEqual({
    success: true,
    data: [
      { workspaceId: 't2', path: join(root, 't2'), taskName: 't2' },
      { workspaceId: 't1', path: join(root, 't1'), taskName: 'Fix login' },
    ],
  })
  expect(files.listProjectWorkspaces('other')).toEqual({ success: true, data: [] })
})

test('files are copied or linked into a project on this machine only', async () => {
  const folder = join(root, 'project')
  await mkdir(folder)
  run(db.insertInto('projects').values({ id: 'local', name: 'l', path: folder }))
  run(db.insertInto('projects').values({ id: 'ssh', name: 's', path: '/s', workspace_provider: 'ssh' }))
  await files.writeFile('p', 't1', 'in/a.txt', 'text')

  // Each path lands under its last part: the folder brings in/a.txt along, and the file itself
  // becomes a.txt at the top.
  expect(await files.copyToProject('p', 't1', ['in', 'in/a.txt'], 'local', false)).toEqual({ success: true, data: {} })
  expect((await readdir(folder, { recursive: true })).toSorted()).toEqual(['a.txt', 'in', 'in/a.txt'])
  // The flag asks for a link instead of a copy, and the last argument puts it into that workspace
  // instead of the project's own folder.
  expect(await files.copyToProject('p', 't1', ['in/a.txt'], 'local', true, 't2')).toMatchObject({ success: true })
  expect(await readlink(join(root, 't2/a.txt'))).toBe(join(root, 't1/in/a.txt'))
  expect(await files.copyToProject('p', 't1', ['in'], 'local', false, 'closed')).toMatchObject({
    error: { type: 'not_found' },
  })
  const refusal = {
    success: false,
    error: { type: 'fs_error', message: 'Files can only be copied to projects on this machine.' },
  }
  // A target can be remote in two ways, through its project or through the chosen workspace. A
  // remote source has a message of its own.
  expect(await files.copyToProject('p', 't1', ['in'], 'ssh', false)).toEqual(refusal)
  expect(await files.copyToProject('p', 't1', ['in'], 'local', false, 'remote')).toEqual(refusal)
  expect(await files.copyToProject('p', 'remote', ['in'], 'local', false)).toMatchObject({
    error: { message: 'Files on an SSH host cannot be copied to another project' },
  })
})

test.each([
  ['its workspace', () => endWatching('p', 't1')],
  ['the page that wanted it', () => pageGone.forEach(callback => callback())],
])('a watcher ends with %s', async (_, end) => {
  const watch = vi.spyOn(open.get('t1')!.fs, 'watch')
  await files.watchSetPaths('p', 't1', [''], 'filetree')
  // The real watcher is taken from the spied call, since the controller does not hand it out.
  const close = vi.spyOn(watch.mock.results[0]!.value as FileWatcher, 'close')
  end()
  expect(close).toHaveBeenCalledOnce()
  // Stopping after the end still succeeds, but must not close the watcher a second time.
  expect(files.watchStop('p', 't1', 'filetree')).toEqual({ success: true, data: {} })
  expect(close).toHaveBeenCalledOnce()
})

test('a workspace has one watcher, as long as somebody wants it and the workspace stays the same', async () => {
  const { fs } = open.get('t1')!
  const watch = vi.spyOn(fs, 'watch')
  await files.watchSetPaths('p', 't1', ['', 'src'], 'filetree')
  expect(await files.watchSetPaths('p', 't1', [''], 'git')).toEqual({ success: true, data: { supported: true } })
  const watcher = watch.mock.results[0]!.value as ReturnType<NonNullable<IFileSystem['watch']>>
  const [update, close] = [vi.spyOn(watcher, 'update'), vi.spyOn(watcher, 'close')]
  await files.watchSetPaths('p', 't1', ['', 'docs'], 'filetree')
  // The new list of "filetree" replaces its old one, so "src" is gone. Joined with the list of
  // "git", this gives the root and "docs".
  expect(update).toHaveBeenLastCalledWith(['', 'docs'])
  files.watchStop('p', 't1', 'filetree')
  // What remains is the list of "git", so the watcher stays open.
  expect(update).toHaveBeenLastCalledWith([''])
  expect(watch).toHaveBeenCalledOnce()

  // Written past the controller, so the event can only come from the watcher. It arrives some time
  // later, hence the waiting.
  await writeFile(join(root, 't1/new'), '')
  await vi.waitFor(() =>
    expect(sentOn('fs:watch-event')).toEqual([
      { projectId: 'p', workspaceId: 't1', events: [{ type: 'create', entryType: 'file', path: 'new' }] },
    ]),
  )
  // The path is the same, but the file system object is new. The next request must therefore close
  // the old watcher and start one on the new object.
  open.set('t1', { path: join(root, 't1'), ...openFolder({ kind: 'local' }, join(root, 't1')) })
  await files.watchSetPaths('p', 't1', [''])
  expect(close).toHaveBeenCalledOnce()
  await writeFile(join(root, 't1/newer'), '')
  // The count includes the event for the first file, so the second file adds exactly one.
  await vi.waitFor(() => expect(sentOn('fs:watch-event')).toHaveLength(2))
  // Stopping is harmless for a label from before the change, for no label, and for one that never
  // watched.
  for (const label of ['git', undefined, 'never'])
    expect(files.watchStop('p', 't1', label)).toEqual({ success: true, data: {} })
})
