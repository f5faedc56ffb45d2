/*
 * Tests how unsaved editor text is stored, listed, cleared and pruned, on a fresh database with
 * the projects "p" and "q". Some rows are written directly, to get states that the service's own
 * methods wouldn't produce here.
 */
import { beforeEach, expect, test, vi } from 'vitest'

import { all, closeDatabase, db, run } from '../../core/db/index.ts'
import { freshDatabase } from '../../core/db/testing.ts'
import { editorBufferService as buffers } from './index.ts'

beforeEach(freshDatabase)
// Has to run after the hook above, which provides the empty database.
beforeEach(() => {
  for (const id of ['p', 'q']) run(db.insertInto('projects').values({ id, name: id, path: `/${id}` }))
})

test('unsaved text is kept by project, workspace and file until it is cleared', () => {
  buffers.saveBuffer('p', 'w', 'a.ts', 'first', '1')
  // Replaces the first text instead of adding a row. The last argument comes back as `typedOver`.
  buffers.saveBuffer('p', 'w', 'a.ts', 'second', '2')
  // The byte order mark, the Windows line end and the emoji must all come back unchanged.
  buffers.saveBuffer('p', 'w', 'b.ts', '\uFEFFtwo\r\nlines 🎉', '3')
  buffers.saveBuffer('q', 'w', 'a.ts', 'other', '4')
  // A row without the matching entry in `kv`, which is listed with `typedOver` null.
  run(
    db
      .insertInto('editor_buffers')
      .values({ id: 'p:w:old', project_id: 'p', workspace_id: 'w', file_path: 'old', content: 'old', updated_at: 1 }),
  )
  expect(buffers.listBuffers('p', 'w').toSorted((a, b) => a.filePath.localeCompare(b.filePath))).toEqual([
    { filePath: 'a.ts', content: 'second', typedOver: '2' },
    { filePath: 'b.ts', content: '\uFEFFtwo\r\nlines 🎉', typedOver: '3' },
    { filePath: 'old', content: 'old', typedOver: null },
  ])
  buffers.clearBuffer('p', 'w', 'b.ts')
  // Clearing what was never saved does nothing.
  buffers.clearBuffer('p', 'w', 'never saved')
  expect(buffers.listBuffers('p', 'w')).toHaveLength(2)
  // The buffers go with their project, but their entries in `kv` are left for `pruneStale`, which
  // keeps only the one of "q".
  run(db.deleteFrom('projects').where('id', '=', 'p'))
  expect(buffers.listBuffers('p', 'w')).toEqual([])
  buffers.pruneStale()
  expect(all(db.selectFrom('kv').select('key').where('key', 'like', 'editor-buffer%'))).toEqual([
    { key: 'editor-buffer-base:q:w:a.ts' },
  ])
})

test('unsaved text is kept as long as its workspace exists', () => {
  // The task refers to its workspace by this id, which protects the text there whatever its age.
  run(db.insertInto('tasks').values({ id: 't', project_id: 'p', name: 't', status: 'todo', workspace_id: 'of a task' }))
  const week = 7 * 86_400_000
  for (const [place, age] of [
    ['of a task', 50 * week],
    ['local:p:root', 50 * week],
    ['left a week ago', week + 1],
    ['left yesterday', week / 7],
  ] as const) {
    // Only the next reading of the clock is changed, so this one buffer is saved with an old time.
    vi.spyOn(Date, 'now').mockReturnValueOnce(Date.now() - age)
    buffers.saveBuffer('p', place, 'a.ts', '', '')
  }
  // The same path appears once for each workspace it is listed from, so the list can hold
  // duplicates.
  expect(buffers.listUnsavedFiles('p')).toEqual(['a.ts', 'a.ts'])
  buffers.pruneStale()
  const places = all(db.selectFrom('editor_buffers').select('workspace_id').orderBy('workspace_id'))
  // Only the text that is a week and 1 ms old goes. A day is too young, and the two of 50 weeks
  // belong to workspaces that still exist.
  expect(places.map(row => row.workspace_id)).toEqual(['left yesterday', 'local:p:root', 'of a task'])

  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  // With the database closed, pruning must log the error and not throw it.
  closeDatabase()
  buffers.pruneStale()
  expect(error).toHaveBeenCalledWith('Failed to prune stale editor buffers:', expect.any(Error))
})
