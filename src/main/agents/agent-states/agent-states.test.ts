import { beforeEach, expect, test, vi } from 'vitest'

import type { AgentEvent } from '#shared/agent-event.ts'

import { db, first, run, sqlite } from '../../core/db/index.ts'
import { freshDatabase } from '../../core/db/testing.ts'
import { AgentStates } from './agent-states.ts'

const emit = vi.fn()
const stored = (id: string) => first(db.selectFrom('conversations').select('agent_state').where('id', '=', id))
const shown = (states: AgentStates) => states.list().map(({ conversationId, state }) => [conversationId, state.status])
const reports = (conversationId: string, type: string, notificationType?: string) =>
  ({ type, source: 'hook', conversationId, payload: { notificationType } }) as AgentEvent

beforeEach(freshDatabase)
beforeEach(() => {
  emit.mockReset()
  run(db.insertInto('projects').values({ id: 'p', name: 'p', path: '/p' }))
  run(db.insertInto('tasks').values({ id: 't', project_id: 'p', name: 't', status: 'todo' }))
  for (const id of ['a', 'b', 'c']) {
    run(db.insertInto('conversations').values({ id, project_id: 'p', task_id: 't', title: id }))
  }
})

test('what agents were doing is known after a restart, and those at work were cut off unless they still run', () => {
  const states = new AgentStates({ emit })
  expect(states.report(reports('a', 'stop'))).toBe('task_complete')
  expect(emit).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ name: 'agent:state-changed' }),
    expect.objectContaining({ conversationId: 'a', taskId: 't' }),
  )
  states.note('b', 'prompted')
  states.note('c', 'prompted')
  states.note('gone', 'prompted')
  states.noteNotRunning(['c'])
  expect(shown(states)).toEqual([
    ['a', 'completed'],
    ['b', 'working'],
    ['c', 'working'],
  ])

  const later = new AgentStates({ emit })
  expect(shown(later)).toEqual(shown(states))
  later.noteNotRunning(['a', 'b'])
  later.note('a', 'seen')
  expect(shown(later)).toEqual([
    ['b', 'interrupted'],
    ['c', 'working'],
  ])
  run(db.updateTable('conversations').set({ agent_state: '{"status":' }).where('id', '=', 'c'))
  expect(shown(new AgentStates({ emit }))).toEqual([
    ['b', 'interrupted'],
    ['c', 'idle'],
  ])
})

test('an agent whose commands go on in the background is in use, also after a restart', () => {
  const states = new AgentStates({ emit })
  const end = (runsCommands: boolean) => states.report({ ...reports('a', 'stop'), payload: { runsCommands } })
  end(true)
  states.note('a', 'seen')
  expect([states.listInUse(), new AgentStates({ emit }).listInUse()]).toEqual([['a'], ['a']])
  end(false)
  expect(states.listInUse()).toEqual([])
})

test('a state that could not be stored is stored later', async () => {
  vi.useFakeTimers()
  const states = new AgentStates({ emit })
  sqlite().exec('PRAGMA query_only = 1')
  states.note('a', 'prompted')
  expect(emit).toHaveBeenCalledOnce()
  await vi.advanceTimersByTimeAsync(5000)
  expect(stored('a')?.agent_state).toBeNull()
  expect(shown(states)).toEqual([['a', 'working']])
  sqlite().exec('PRAGMA query_only = 0')
  await vi.advanceTimersByTimeAsync(5000)
  expect(stored('a')?.agent_state).toContain('working')
  expect(vi.getTimerCount()).toBe(0)
  vi.useRealTimers()
})
