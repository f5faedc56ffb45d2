import { beforeEach, expect, test } from 'vitest'

import type { AgentEvent } from '#shared/events.ts'

import { db, run } from '../../core/db/index.ts'
import { freshDatabase } from '../../core/db/testing.ts'
import { AgentStates } from '../agent-states/agent-states.ts'
import { OwnSessions } from './own-sessions.ts'

let states: AgentStates
let sessions: OwnSessions
beforeEach(freshDatabase)
beforeEach(() => {
  states = new AgentStates({ emit: () => {} })
  sessions = new OwnSessions(states)
  run(db.insertInto('projects').values({ id: 'p', name: 'p', path: '/p' }))
  for (const [id, workspace] of Object.entries({ t: 'w', neighbour: 'w', away: 'x' })) {
    run(db.insertInto('tasks').values({ id, project_id: 'p', name: id, status: 'todo', workspace_id: workspace }))
  }
})

function add(id: string, { task = 't', provider = 'gemini', usedAt = '2026-01-01' } = {}): void {
  const conversation = { id, project_id: 'p', task_id: task, title: id, provider, last_interacted_at: usedAt }
  run(db.insertInto('conversations').values(conversation))
}
const find = (...ids: string[]) => ids.map(id => sessions.find(id))
const report = (conversationId: string, payload: AgentEvent['payload'], timestamp = Date.now()) => {
  const event = { conversationId, type: 'notification', source: 'hook', providerId: 'codex', timestamp, payload }
  states.report(event as AgentEvent)
}

test('the last session of a folder belongs to the conversation that has used the agent last', () => {
  add('a')
  add('b', { task: 'neighbour' })
  add('elsewhere', { task: 'away' })
  add('other', { provider: 'goose' })
  for (const id of ['a', 'b', 'elsewhere', 'other']) sessions.noteBeginning(id)
  expect(find('a', 'b')).toEqual(['none', 'none'])
  for (const id of ['a', 'elsewhere', 'other']) states.note(id, 'prompted')
  expect(find('a', 'b', 'elsewhere', 'other')).toEqual(['last', 'none', 'last', 'last'])
  const before = Date.now() - 1
  states.note('b', 'submitted')
  report('a', { notificationType: 'permission_prompt' }, before)
  expect(find('a', 'b')).toEqual(['earlier', 'last'])
  // It has worked until now, while a look changes nothing.
  report('a', { notificationType: 'elicitation_dialog' })
  states.note('b', 'seen')
  expect(find('a', 'b')).toEqual(['last', 'earlier'])
  run(db.deleteFrom('conversations').where('id', '=', 'a'))
  expect(find('b')).toEqual(['earlier'])
  sessions.noteBeginning('b')
  expect(find('b')).toEqual(['none'])
})

test("an agent's own id is kept, unless it could be taken for an option", () => {
  for (const id of ['a', 'b']) add(id, { provider: 'codex' })
  states.note('b', 'prompted')
  states.note('a', 'prompted')
  report('a', { notificationType: 'idle_prompt', sessionId: '-c' })
  expect(find('a', 'b')).toEqual(['last', 'earlier'])
  report('a', { sessionId: 'one' })
  sessions.noteBeginning('a')
  states.note('b', 'prompted')
  expect(find('a', 'b')).toEqual([{ id: 'one' }, 'last'])
})

test('of the conversations of earlier versions, the last used one has the last session', () => {
  add('old')
  add('latest', { task: 'neighbour', usedAt: '2026-02-01' })
  expect(find('old', 'latest')).toEqual(['earlier', 'last'])
  states.note('old', 'prompted')
  expect(find('old', 'latest')).toEqual(['last', 'earlier'])
})
