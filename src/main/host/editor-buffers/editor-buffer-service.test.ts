import { beforeEach, expect, test, vi } from 'vitest'

import { closeDatabase, db, run } from '../../core/db/index.ts'
import { freshDatabase } from '../../core/db/testing.ts'
import { editorBufferService as buffers } from './index.ts'

beforeEach(freshDatabase)
beforeEach(() => {
  for (const id of ['p', 'q']) run(db.insertInto('projects').values({ id, name: id, path: `/${id}` }))
})

test('unsaved text is kept by project, workspace and file until it is cleared', () => {
  buffers.saveBuffer('p', 'w', 'a.ts', 'first')
  buffers.saveBuffer('p', 'w', 'a.ts', 'second')
  buffers.saveBuffer('p', 'w', 'b.ts', '\uFEFFtwo\r\nlines 🎉')
  buffers.saveBuffer('q', 'w', 'a.ts', 'other')
  expect(buffers.listBuffers('p', 'w').toSorted((a, b) => a.filePath.localeCompare(b.filePath))).toEqual([
    { filePath: 'a.ts', content: 'second' },
    { filePath: 'b.ts', content: '\uFEFFtwo\r\nlines 🎉' },
  ])
  buffers.clearBuffer('p', 'w', 'b.ts')
  buffers.clearBuffer('p', 'w', 'never saved')
  expect(buffers.listBuffers('p', 'w')).toHaveLength(1)
  run(db.deleteFrom('projects').where('id', '=', 'p'))
  expect(buffers.listBuffers('p', 'w')).toEqual([])
  buffers.clearAllForWorkspace('w')
  expect(buffers.listBuffers('q', 'w')).toEqual([])
})

test('only what nobody touched for a week is forgotten', () => {
  const day = 86_400_000
  for (const days of [8, 6]) {
    vi.spyOn(Date, 'now').mockReturnValueOnce(Date.now() - days * day)
    buffers.saveBuffer('p', 'w', `${days} days`, '')
  }
  buffers.pruneStale()
  expect(buffers.listBuffers('p', 'w').map(buffer => buffer.filePath)).toEqual(['6 days'])

  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  closeDatabase()
  buffers.pruneStale()
  expect(error).toHaveBeenCalledWith('Failed to prune stale editor buffers:', expect.any(Error))
})
