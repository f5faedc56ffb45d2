/*
 * Checks on a fresh database which saved views survive the pruning.
 */
import { beforeEach, expect, test } from 'vitest'

import { db, run } from '../db/index.ts'
import { freshDatabase } from '../db/testing.ts'
import { viewStateService } from './view-state-service.ts'

beforeEach(freshDatabase)

test('views of deleted tasks and projects are forgotten at a start', () => {
  run(db.insertInto('projects').values({ id: 'p', name: 'p', path: '/p' }))
  run(db.insertInto('tasks').values({ id: 't', project_id: 'p', name: 't', status: 'todo' }))
  const kept = ['navigation', 'project:p', 'sidebar', 'task:t']
  // The last four must go: two name an id of the other kind, "t:x" is compared as a whole id, and
  // "T" differs from "t".
  for (const key of [...kept, 'project:t', 'task:p', 'task:t:x', 'task:T']) viewStateService.save(key, { key })
  viewStateService.pruneOrphans()
  expect(viewStateService.getAll()).toEqual(Object.fromEntries(kept.map(key => [key, { key }])))
})
