// @vitest-environment happy-dom
import { mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'

import * as monaco from 'monaco-editor/editor'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { findUnstored } from '../../src/main/core/background-writes/index.ts'
import { closeDatabase, db, run, sqlite } from '../../src/main/core/db/index.ts'
import { freshDatabase, openTestDatabase } from '../../src/main/core/db/testing.ts'
import { editorBufferService } from '../../src/main/host/editor-buffers/index.ts'
import { LocalFileSystem, type IFileSystem } from '../../src/main/host/fs/index.ts'
import { workspaceRegistry, type TaskWorkspace } from '../../src/main/workspace/workspaces/index.ts'
import { modelStates } from '../../src/renderer/stores/models/index.ts'
import { MonacoModelRegistry } from '../../src/renderer/stores/models/model-registry.ts'
import { createRandom } from '../support/random.ts'
import { connectWindow } from '../support/window-in-process.ts'

const copy = { projectId: 'p', workspaceId: 'w' }
let folder: string
let registry: MonacoModelRegistry
let fs: IFileSystem

connectWindow()
// The mock reads `folder` and `fs` at each call, so a single spy serves all tests although
// `beforeEach` replaces both.
vi.spyOn(workspaceRegistry, 'get').mockImplementation(() => ({ path: folder, fs }) as TaskWorkspace)

const addProject = () => run(db.insertInto('projects').values({ id: 'p', name: 'p', path: '/p' }))

beforeEach(() => {
  // Only timers and the date are faked. Promises and file access stay real, so a test can await
  // the disk while the time for storing or unloading stands still until it is advanced.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] })
  freshDatabase()
  addProject()
  folder = mkdtempSync(join(tmpdir(), 'tolvan-edited-'))
  fs = new LocalFileSystem(folder)
  startWindow()
})
afterEach(() => {
  vi.useRealTimers()
  rmSync(folder, { recursive: true })
})

/** Resets everything as after a restart, except for what the main process has stored. */
function startWindow(): void {
  // Timers that the previous registry left behind would otherwise fire during the life of the next
  // one.
  vi.clearAllTimers()
  // Monaco keeps its models globally and refuses a second one with the same URI, so those of the
  // previous window have to go before files are opened again.
  for (const model of monaco.editor.getModels()) model.dispose()
  for (const states of Object.values(modelStates)) states.clear()
  registry = new MonacoModelRegistry()
}

const write = (path: string, text: string) => writeFileSync(join(folder, path), text)
const read = (path: string) => readFileSync(join(folder, path), 'utf8')
/**
 * Gives what the main process has stored as pairs of path and text, for example [['f', 'Xone']].
 */
const kept = () => editorBufferService.listBuffers('p', 'w').map(({ filePath, content }) => [filePath, content])
/** Long enough for typed text to be stored. */
const pause = () => vi.advanceTimersByTime(300)

/**
 * Opens a file as a tab would and returns a handle for it. The handle holds the URI and looks the
 * model up at each use, so it shows the present state even after the file was unloaded, when
 * `text` is undefined.
 */
async function open(filePath: string) {
  const { uri, loaded, release } = registry.registerModel({ ...copy, filePath })
  await loaded
  const model = () => registry.getModelByUri(uri, monaco)!
  // The public type of a model lacks `undo` and `redo`, hence the cast. They may return a promise
  // or nothing, and awaiting handles both.
  const act = async (command: 'undo' | 'redo') =>
    (model() as unknown as Record<typeof command, () => Promise<void> | void>)[command]()
  return {
    uri,
    release,
    // Inserts at the very start, so the newest text comes first: 'X' and then 'Y' typed into 'one'
    // give 'YXone'. The stack elements before and after make each call an undo step of its own.
    type(text: string) {
      model().pushStackElement()
      model().pushEditOperations(null, [{ range: new monaco.Range(1, 1, 1, 1), text }], () => null)
      model().pushStackElement()
    },
    undo: () => act('undo'),
    save: () => registry.saveFile(uri),
    choose: (accept: boolean) => registry.resolveConflict(uri, accept),
    changed: () => registry.invalidateModel(uri),
    get text() {
      return registry.getValue(uri)
    },
    get isDirty() {
      return modelStates.dirtyUris.has(uri)
    },
  }
}

test('a save writes the typed text, and asks before it overwrites changes by others', async () => {
  write('f', 'one')
  const file = await open('f')
  file.type('X')
  expect(await file.save()).toBe('saved')
  file.type('Y')
  // The event of the save arrives late.
  await file.changed()
  expect([file.text, file.isDirty]).toEqual(['YXone', true])
  expect(await file.save()).toBe('saved')
  expect([read('f'), file.isDirty]).toEqual(['YXone', false])

  file.type('Z')
  // No event is sent for this write, so the save itself has to notice that the disk has changed.
  write('f', 'agent')
  expect(await file.save()).toBe('conflict')
  // Asking once is not an answer: until `choose` is called, another save reports the conflict
  // again and leaves the disk alone.
  expect(await file.save()).toBe('conflict')
  expect([read('f'), file.text]).toEqual(['agent', 'ZYXone'])
  // False refuses the text on disk, so the typed text is written over 'agent'. True, further down,
  // takes the text from disk into the model.
  expect(await file.choose(false)).toBe('saved')
  expect([read('f'), file.isDirty]).toEqual(['ZYXone', false])

  file.type('mine ')
  write('f', 'agent again')
  await file.changed()
  await file.choose(true)
  expect([file.text, file.isDirty]).toEqual(['agent again', false])
  // Taking the text of others is an edit that can be undone. The typed text returns, counts as
  // unsaved again and is stored after the pause, until a save removes the stored copy.
  await file.undo()
  expect([file.text, file.isDirty]).toEqual(['mine ZYXone', true])
  pause()
  expect(kept()).toEqual([['f', 'mine ZYXone']])
  expect(await file.save()).toBe('saved')
  expect(read('f')).toBe('mine ZYXone')
  expect(kept()).toEqual([])
})

test('changes by others appear in files without typed text, and can be undone in one step', async () => {
  // The byte order mark and the CRLF line ends are absent from the text that the editor shows, but
  // every save has to put them back.
  write('f', '\uFEFFa\r\nb\r\nc\r\n')
  const file = await open('f')
  expect(file.text).toBe('a\nb\nc\n')
  file.type('x')
  await file.save()
  expect(read('f')).toBe('\uFEFFxa\r\nb\r\nc\r\n')
  // Two separate lines differ from the model, 'xa' and 'c'. The first undo has to revert both at
  // once, and the second one then removes the typed 'x'.
  write('f', '\uFEFFA\r\nb\r\nC\r\n')
  await file.changed()
  expect([file.text, file.isDirty]).toEqual(['A\nb\nC\n', false])
  await file.undo()
  expect(file.text).toBe('xa\nb\nc\n')
  await file.undo()
  expect(file.text).toBe('a\nb\nc\n')
  await file.save()
  expect(read('f')).toBe('\uFEFFa\r\nb\r\nc\r\n')

  // Changes that were undone do not count as typed text.
  file.type('x')
  write('f', 'new')
  // While 'x' is there, the new text on disk must not replace it. The undo leaves nothing typed,
  // and the file then takes 'new' and is clean.
  await file.changed()
  await file.undo()
  pause()
  expect([file.text, file.isDirty]).toEqual(['new', false])
})

test('a deleted file is created again by a save, and text that cannot be written is kept', async () => {
  write('f', 'one')
  const file = await open('f')
  rmSync(join(folder, 'f'))
  await file.changed()
  expect(file.text).toBe('one')
  // Nothing was typed, but a save still has to write, since the file is missing on disk.
  expect(await file.save()).toBe('saved')
  expect(read('f')).toBe('one')

  file.type('X')
  rmSync(join(folder, 'f'))
  // A folder with the name of the file makes the write fail. The save then rejects instead of
  // returning an outcome, and the text stays unsaved.
  mkdirSync(join(folder, 'f'))
  await expect(file.save()).rejects.toThrow('Path is a directory: f')
  expect([file.text, file.isDirty]).toEqual(['Xone', true])
})

test('unsaved text is there again after a start, and asks when the file has changed since', async () => {
  for (const name of ['same', 'changed', 'gone', 'undone', 'written']) {
    write(name, 'one\n')
    const file = await open(name)
    file.type('mine ')
    file.release()
  }
  // The fake clock has not moved since the typing, so the five entries show that closing a file
  // does not leave its text waiting for the timer.
  expect(kept()).toHaveLength(5)
  // Three files now differ from what they were when the text was typed: 'changed' has other text,
  // 'written' already has exactly the stored text, and 'gone' is missing. 'same' and 'undone' are
  // as before.
  write('changed', 'agent')
  write('written', 'mine one\n')
  rmSync(join(folder, 'gone'))
  startWindow()

  registry.loadKeptTexts(copy)
  const [same, changed, gone, undone, written] = await Promise.all(
    ['same', 'changed', 'gone', 'undone', 'written'].map(open),
  )
  // 'written' opens clean because disk and stored text agree. The other four open with the typed
  // text as unsaved, even where the file is missing.
  expect([same, changed, gone, undone, written].map(file => [file?.text, file?.isDirty])).toEqual([
    ...Array.from({ length: 4 }, () => ['mine one\n', true]),
    ['mine one\n', false],
  ])
  expect(await same?.save()).toBe('saved')
  expect(await changed?.save()).toBe('conflict')
  expect(await gone?.save()).toBe('saved')
  await undone?.undo()
  pause()
  expect([read('changed'), read('gone'), undone?.text]).toEqual(['agent', 'mine one\n', 'one\n'])
  // Only the unanswered conflict still needs its stored text. Two files were saved, one was undone
  // back to the text on disk, and one agreed with the disk from the start.
  expect(kept()).toEqual([['changed', 'mine one\n']])
})

test('a closed file is unloaded after a while, unless it has unsaved text', async () => {
  write('f', 'one')
  const [first, second] = [await open('f'), await open('f')]
  first.release()
  // Releasing the same handle again must have no effect. If it counted twice, the hold of `second`
  // would be gone and the file could be unloaded while it is still open.
  first.release()
  vi.advanceTimersByTime(100_000)
  await open('other')
  expect(second.text).toBe('one')
  second.type('X')
  second.release()
  vi.advanceTimersByTime(100_000)
  expect([second.text, kept()]).toEqual(['Xone', [['f', 'Xone']]])
  // The unsaved text kept the model loaded with its history, so a new handle can still undo the
  // typing. With nothing unsaved left, the next long wait does unload it.
  const third = await open('f')
  await third.undo()
  third.release()
  vi.advanceTimersByTime(100_000)
  await open('other')
  expect([third.text, kept()]).toEqual([undefined, []])
})

test('unsaved text is kept when its folder is renamed', async () => {
  mkdirSync(join(folder, 'old'))
  write('old/f', 'one')
  const file = await open('old/f')
  file.type('X')
  renameSync(join(folder, 'old'), join(folder, 'new'))
  // Lets the text be stored while the registry still knows the file as 'old/f', although the disk
  // already has the new name. `moveFiles` then has to carry the stored text along as well.
  pause()
  await registry.moveFiles(copy, 'old', 'new')
  file.release()
  expect(kept()).toEqual([['new/f', 'Xone']])
  const moved = await open('new/f')
  expect([moved.text, await moved.save(), read('new/f')]).toEqual(['Xone', 'saved', 'Xone'])
  // The history has to move with the text, otherwise there would be nothing to undo under the new
  // name.
  await moved.undo()
  expect(moved.text).toBe('one')

  // Another file can use the old name.
  mkdirSync(join(folder, 'old'))
  write('old/f', 'two')
  expect((await open('old/f')).text).toBe('two')
})

test('discarded text is gone, whether the file is open or not, and the file is unchanged', async () => {
  for (const name of ['open', 'closed', 'gone']) {
    write(name, 'one')
    const file = await open(name)
    file.type('X')
    file.release()
  }
  // After this start, 'closed' exists only as stored text because it is not opened again, while
  // 'open' and 'gone' get a model.
  startWindow()
  registry.loadKeptTexts(copy)
  rmSync(join(folder, 'gone'))
  const [file, gone] = [await open('open'), await open('gone')]
  expect([file.text, gone.text, modelStates.goneUris.has(gone.uri)]).toEqual(['Xone', 'Xone', true])
  for (const name of ['open', 'closed', 'gone']) await registry.discardText(copy, name)
  // 'open' returns to the text on disk. 'gone' has no file to return to, so its model disappears
  // altogether, and no stored text or unsaved mark remains for any of the three.
  expect([file.text, gone.text, kept(), modelStates.dirtyUris.size]).toEqual(['one', undefined, [], 0])
})

test('binary, too long and linked files are distinguished', async () => {
  // The limit is 204,800 bytes and is itself allowed: a file of that size opens, and one byte more
  // makes it 'too-large'. Only for that one is the total size recorded.
  const limit = 200 * 1024
  write('fits', 'a'.repeat(limit))
  write('long', 'a'.repeat(limit + 1))
  writeFileSync(join(folder, 'latin'), Buffer.from([0xe4, 0x62]))
  symlinkSync('/etc/hosts', join(folder, 'hosts'))
  const names = ['fits', 'long', 'none', 'latin', 'hosts']
  const files = await Promise.all(names.map(open))
  // The status is recorded under the `disk:` form of the URI, whereas the read-only reasons below
  // use the `file:` URI as it is.
  const statusOf = (uri: string) => modelStates.status.get(uri.replace('file:', 'disk:'))
  expect(files.map(({ uri }) => statusOf(uri))).toEqual(['ready', 'too-large', 'missing', 'ready', 'ready'])
  expect([...modelStates.totalSizes.values()]).toEqual([limit + 1])
  const [, , , latin, hosts] = files.map(({ uri }) => modelStates.readOnlyReasons.get(uri))
  expect([latin, hosts]).toEqual([expect.stringContaining('not in UTF-8'), expect.stringContaining('/etc/hosts')])

  // A person may type more than the limit.
  const [fits] = files
  fits?.type('more')
  expect(await fits?.save()).toBe('saved')
  fits?.type('and more')
  expect(await fits?.save()).toBe('saved')
  // 'more' and 'and more' add 4 + 8 = 12 characters. The second save starts from a file that is
  // already over the limit on disk.
  expect(read('fits')).toHaveLength(limit + 12)
  write('none', 'here now')
  // The handle was opened while the file was missing, and has to pick up the text once the file
  // exists.
  await files[2]?.changed()
  expect(files[2]?.text).toBe('here now')
})

/** A database that can be locked, as by a backup, or full, as its disk. */
function openTroubledDatabase() {
  // The database needs to be a real file, since a second connection has to lock it and its content
  // has to survive closing and opening.
  const place = mkdtempSync(join(tmpdir(), 'tolvan-troubled-'))
  const path = join(place, 'db')
  const openAgain = () => {
    openTestDatabase(path)
    // This setting belongs to the connection and is therefore repeated at each opening. It saves
    // waiting for the disk.
    sqlite().exec('PRAGMA synchronous = OFF')
  }
  openAgain()
  addProject()
  const other = new DatabaseSync(path)
  const mend = () => {
    if (other.isTransaction) other.exec('COMMIT')
    sqlite().exec('PRAGMA max_page_count = 1000000')
    // The next try, whose timer `startWindow` may have cleared.
    expect(findUnstored()).toBeUndefined()
  }
  return {
    mend,
    lock() {
      // Takes the write lock at once, so the program can't write until `mend` commits. SQLite
      // refuses a BEGIN inside a transaction, hence the check, as the random steps may lock twice
      // in a row.
      if (!other.isTransaction) other.exec('BEGIN IMMEDIATE')
    },
    // SQLite does not go below the present size, so this only stops the file from growing. Writes
    // that fit into existing pages still succeed.
    fill: () => sqlite().exec('PRAGMA max_page_count = 1'),
    /** Ends the program without a last moment to store something. */
    kill() {
      mend()
      closeDatabase()
      openAgain()
    },
    remove() {
      // Otherwise the next test would find what still waits.
      mend()
      closeDatabase()
      other.close()
      rmSync(place, { recursive: true })
    },
  }
}

const STEPS = Number(process.env.STEPS ?? 400)
/**
 * With SEED=7 the four runs use 7, 8, 9 and 10. The seed is in the title of each run, so a failed
 * one can be started again.
 */
const FIRST_SEED = Number(process.env.SEED ?? 1)

test.each(Array.from({ length: 4 }, (_, i) => FIRST_SEED + i))('whatever happens, nothing is lost (%i)', async seed => {
  const random = createRandom(seed)
  const database = openTroubledDatabase()
  const names = ['a', 'b']
  /**
   * Texts that were typed and neither saved nor discarded, and texts that an agent wrote and nobody chose to replace.
   */
  const typed = new Map(names.map(name => [name, new Set<string>()]))
  // Holds the latest word of an agent for each file. Earlier ones are not followed, because an
  // agent may replace the whole file itself.
  const written = new Map<string, string>()
  const tabs = new Map<string, Awaited<ReturnType<typeof open>>>()
  const log: string[] = []
  for (const name of names) write(name, 'start\n')
  let count = 0

  const steps: Record<string, (name: string) => Promise<void> | void> = {
    async open(name) {
      if (!tabs.has(name)) tabs.set(name, await open(name))
    },
    type(name) {
      // The counter is shared with the agent, so no word occurs twice, and the brackets keep 1
      // from being found within 12.
      const word = `<mine ${++count}>`
      if (!tabs.has(name)) return
      tabs.get(name)!.type(random() < 0.5 ? word : `${word}\n`)
      typed.get(name)!.add(word)
    },
    async undo(name) {
      const tab = tabs.get(name)
      if (!tab) return
      const before = tab.text
      await tab.undo()
      const text = tab.text ?? ''
      // All text that is there now counts as typed, and text of an agent may have been undone.
      typed.set(name, new Set(tab.isDirty ? text.match(/<mine \d+>/g) : []))
      const word = written.get(name)
      if (word && before?.includes(word) && !text.includes(word)) written.delete(name)
    },
    agent(name) {
      const word = `<agent ${++count}>`
      // Half the time the agent puts its line above the present text, otherwise it replaces
      // everything, including words that were saved before. Those are no longer in `typed`, so
      // their loss is allowed.
      write(name, random() < 0.5 ? `${word}\n${read(name)}` : `${word}\n`)
      written.set(name, word)
    },
    notice: name => tabs.get(name)?.changed(),
    async save(name) {
      const tab = tabs.get(name)
      if (!tab) return
      let outcome = await tab.save()
      if (outcome === 'conflict') {
        // A conflict has to leave the disk untouched, so the agent's word must still be there
        // before anybody has chosen.
        expect(read(name), log.slice(-30).join(' ')).toContain(written.get(name))
        const accept = random() < 0.5
        // Each answer gives up one side: accepting drops the claim on the typed words, refusing
        // drops the claim on the agent's word.
        if (accept) typed.get(name)!.clear()
        else written.delete(name)
        outcome = await tab.choose(accept)
      }
      expect(outcome).toBe('saved')
      expect(tab.isDirty).toBe(false)
      for (const word of typed.get(name)!) expect(read(name)).toContain(word)
      typed.get(name)!.clear()
    },
    close(name) {
      tabs.get(name)?.release()
      tabs.delete(name)
      // The shorter time leaves a chance that the file is opened again while still loaded; the
      // longer one is the time after which the test above expects unloading.
      vi.advanceTimersByTime(random() < 0.5 ? 1000 : 100_000)
    },
    reload() {
      // Only text that had its 300 ms to be stored has to survive, so the pause comes before the
      // restart. `kill` does the same.
      pause()
      tabs.clear()
      startWindow()
    },
    lock: database.lock,
    fill: database.fill,
    mend: database.mend,
    kill() {
      pause()
      database.kill()
      tabs.clear()
      startWindow()
    },
  }
  // Repeated names make a step more likely: of the 15 entries in `kinds`, 'type' has three and
  // 'notice' two.
  const usual = ['open', 'type', 'type', 'type', 'undo', 'agent', 'notice', 'notice', 'save', 'close', 'reload']
  const kinds = [...usual, 'lock', 'fill', 'mend', 'kill']
  const look = async (name: string) => {
    const text = tabs.get(name)?.text ?? ''
    // A typed word may be in the open tab, in the stored texts or on disk, and one of them is
    // enough. An agent's word has to be on disk, since nobody has chosen to replace it.
    const all = `${text}\n${kept().join('\n')}\n${read(name)}`
    for (const word of typed.get(name)!) expect(all, log.slice(-30).join(' ')).toContain(word)
    const agents = written.get(name)
    if (agents) expect(read(name), log.slice(-30).join(' ')).toContain(agents)
  }
  for (let i = 0; i < STEPS; i++) {
    const kind = kinds[Math.trunc(random() * kinds.length)]!
    const name = names[Math.trunc(random() * names.length)]!
    log.push(`${kind} ${name},`)
    await steps[kind]!(name)
    // Both files are checked after each step, because steps such as 'reload' or 'lock' affect more
    // than the one that was picked.
    for (const each of names) await look(each)
  }
  database.remove()
})
