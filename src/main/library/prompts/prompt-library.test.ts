/*
 * Tests the prompt library through its controller, each time on a fresh database. Rows of `kv` are
 * written or deleted directly where a test needs a state that the controller would refuse or has
 * already left behind.
 */
import { beforeEach, expect, test } from 'vitest'

import { DEFAULT_REVIEW_PROMPT } from '#shared/settings.ts'

import { db, run, sqlite } from '../../core/db/index.ts'
import { freshDatabase } from '../../core/db/testing.ts'
import { appSettingsService } from '../../core/settings/index.ts'
import { promptLibraryController as library } from './index.ts'

beforeEach(() => {
  const closeDatabase = freshDatabase()
  appSettingsService.reset('reviewPrompt')
  // Vitest runs a function returned from `beforeEach` after the test, so this must stay a return.
  return closeDatabase
})

const review = { id: 'review-prompt', title: 'Review prompt', prompt: DEFAULT_REVIEW_PROMPT }
const own = { id: 'tests', title: 'Tests', prompt: 'Write tests' }
const store = (value: unknown) =>
  run(db.insertInto('kv').values({ key: 'prompt-library:prompts', value: JSON.stringify(value) }))

test('everybody gets a review prompt once, with the text of their earlier setting', () => {
  expect(library.get()).toEqual([review])
  library.update([])
  expect(library.get()).toEqual([])

  run(db.deleteFrom('kv'))
  appSettingsService.update('reviewPrompt', 'Find faults')
  // Storing a list does not count as seeding, so the next read still puts the review prompt in
  // front.
  library.update([own])
  expect(library.get()).toEqual([{ ...review, prompt: 'Find faults' }, own])

  run(db.deleteFrom('kv'))
  // A prompt with the id `review-prompt` keeps the default one out.
  library.update([own, { ...review, prompt: 'Mine' }])
  expect(library.get()).toEqual([own, { ...review, prompt: 'Mine' }])
})

test('a prompt that cannot be read hides no other, and none is stored', () => {
  store([{ id: 'broken' }, own, 7])
  expect(library.get()).toEqual([review, own])
  expect(() => library.update([own, { ...own, title: '' }])).toThrow('The prompt library is not valid')
  library.update([{ ...own, color: 'red' } as typeof own])
  expect(library.get()).toEqual([own])
})

test('a failure to store a list is reported, also for the first one', () => {
  // Lets `prompts` be written and fails at `seedVersion`, the second write of the first read.
  sqlite().exec(`CREATE TRIGGER full BEFORE INSERT ON kv WHEN NEW.key LIKE '%seedVersion'
    BEGIN SELECT RAISE(ABORT, 'disk full'); END`)
  expect(() => library.get()).toThrow('disk full')
  sqlite().exec('DROP TRIGGER full; PRAGMA query_only = 1')
  expect(() => library.update([own])).toThrow('readonly')
  sqlite().exec('PRAGMA query_only = 0')
  // `own` was not stored, and without a `seedVersion` this read seeds again.
  expect(library.get()).toEqual([review])
})
