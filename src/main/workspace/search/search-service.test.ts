import { beforeAll, beforeEach, expect, test, vi } from 'vitest'

import type { Conversation } from '#shared/conversations.ts'
import type { Project } from '#shared/projects.ts'
import type { SearchRequest } from '#shared/search.ts'
import type { Task } from '#shared/tasks.ts'

import { db, run, sqlite } from '../../core/db/index.ts'
import { freshDatabase } from '../../core/db/testing.ts'
import { conversationEvents } from '../conversations/index.ts'
import { projectEvents } from '../projects/index.ts'
import { taskEvents } from '../tasks/index.ts'
import { searchService } from './index.ts'

beforeAll(() => {
  freshDatabase()
  searchService.initialize()
})
beforeEach(freshDatabase)

const issue = { identifier: '#42', title: 'Crash on Café page' }
const project = (id: string, name = id) => ({ id, name, path: `/code/${name}` }) as Project
const task = (id: string, name: string, more: Partial<Task> = {}) => ({ id, projectId: 'p', name, ...more }) as Task
const conversation = (id: string, taskId: string, title: string) =>
  ({ id, projectId: 'p', taskId, title }) as Conversation

const find = (query: string, context?: SearchRequest['context']) =>
  searchService
    .search({ query, context })
    .map(hit => hit.id)
    .toSorted()

test('words find entries that begin with them, whatever characters surround them', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  projectEvents._emit('project:created', project('p', 'shop'))
  taskEvents._emit('task:created', task('login', 'login form fix', { taskBranch: 'tolvan/login-form' }))
  taskEvents._emit('task:created', task('crash', "don't crash v1.2", { linkedIssue: issue as Task['linkedIssue'] }))
  taskEvents._emit('task:created', task('file', 'Rename app.ts', { taskBranch: 'origin/main' }))

  const expected: Record<string, string[]> = {
    Login_Form: ['login'],
    'fix log': ['login'],
    'fix & log': ['login'],
    'title:form': ['login'],
    'title:tolvan': [],
    cafe: ['crash'],
    '#42': ['crash'],
    "don't": ['crash'],
    'v1.2': ['crash'],
    'app.ts': ['file'],
    'origin/main': ['file'],
    '/code/shop': ['p'],
    task: ['crash', 'file', 'login'],
    '--': [],
    '(!)': [],
  }
  for (const [query, ids] of Object.entries(expected)) expect([query, find(query)]).toEqual([query, ids])
  expect(warn).not.toHaveBeenCalled()
  expect(find('"login')).toEqual([])
  expect(warn).toHaveBeenCalledWith('SearchService: FTS query failed', expect.objectContaining({ query: '"login' }))
  warn.mockRestore()
})

test('titles without blanks between their words are found by any part', () => {
  projectEvents._emit('project:created', project('p', '買い物アプリ'))
  taskEvents._emit('task:created', task('login', 'ログイン画面のAPI修正'))
  taskEvents._emit('task:created', task('other', '画像を直す', { taskBranch: 'tolvan/修复登录' }))
  conversationEvents._emit('conversation:created', conversation('c', 'login', '修复登录错误'))
  const expected: Record<string, string[]> = {
    ログイン: ['login'],
    画面: ['login'],
    画: ['login', 'other'],
    面画: [],
    api修: ['login'],
    API: ['login'],
    '修正 ログ': ['login'],
    アプリ: ['p'],
    登录: ['c', 'other'],
  }
  for (const [query, ids] of Object.entries(expected)) {
    expect([query, find(query, { taskId: 'login' })]).toEqual([query, ids])
  }
})

test('the better hit comes first, with all that the window needs to open it', () => {
  taskEvents._emit('task:created', task('long', 'login page with a very long name about many other things'))
  taskEvents._emit('task:created', task('short', 'login'))
  const [best, next, ...others] = searchService.search({ query: 'login' })
  expect(best).toEqual({
    kind: 'task',
    id: 'short',
    projectId: 'p',
    taskId: null,
    title: 'login',
    subtitle: '',
    score: expect.any(Number),
  })
  expect(best?.score).toBeLessThan(next?.score ?? -Infinity)
  expect(others).toEqual([])
})

test('a letter that is in nearly every entry finds the newest entries', () => {
  projectEvents._emit('project:created', project('p', 'shop'))
  conversationEvents._emit('conversation:created', conversation('c1', 't1', 'Sort'))
  conversationEvents._emit('conversation:created', conversation('c2', 't2', 'Sort'))
  const insert = sqlite().prepare("INSERT INTO search_index (item_type, item_id, title) VALUES ('task', ?, 'sort')")
  sqlite().exec('BEGIN')
  for (let n = 0; n < 6000; n++) insert.run(`${n}`)
  sqlite().exec('COMMIT')
  const hits = searchService.search({ query: 's', context: { taskId: 't1' } })
  expect(hits.map(hit => hit.id)).toEqual(['p', 'c1', ...Array.from({ length: 28 }, (_, n) => `${5999 - n}`)])
  expect(hits.map(hit => hit.score)).toEqual(hits.map((_, n) => n - 30))
})

test('conversations are found in their own task only, under their current title', () => {
  conversationEvents._emit('conversation:created', conversation('c1', 't1', 'Plan the parser'))
  conversationEvents._emit('conversation:created', conversation('c2', 't2', 'Plan the tests'))
  expect([find('plan'), find('plan', { taskId: 't1' })]).toEqual([[], ['c1']])
  conversationEvents._emit('conversation:renamed', 'c1', 'p', 't1', 'Write it')
  expect([find('plan', { taskId: 't1' }), find('write', { taskId: 't1' })]).toEqual([[], ['c1']])
  conversationEvents._emit('conversation:deleted', 'c1', 'p', 't')
  expect(find('write', { taskId: 't1' })).toEqual([])
})

test('archived and deleted things are no longer found, nor is anything that belonged to them', () => {
  projectEvents._emit('project:created', project('p', 'fix shop'))
  taskEvents._emit('task:created', task('t1', 'fix one'))
  taskEvents._emit('task:created', task('t2', 'fix two'))
  conversationEvents._emit('conversation:created', conversation('c1', 't1', 'fix'))
  conversationEvents._emit('conversation:created', conversation('c2', 't2', 'fix'))
  const both = () => [find('fix', { taskId: 't1' }), find('fix', { taskId: 't2' })]

  taskEvents._emit('task:archived', 't1', 'p')
  taskEvents._emit('task:updated', task('t1', 'fix first', { archivedAt: '2030-01-01 00:00:00' }))
  expect(find('fix')).toEqual(['p', 't2'])
  taskEvents._emit('task:updated', task('t1', 'fix first'))
  expect(both()).toEqual([
    ['c1', 'p', 't1', 't2'],
    ['c2', 'p', 't1', 't2'],
  ])
  taskEvents._emit('task:deleted', 't1', 'p')
  expect(both()).toEqual([
    ['p', 't2'],
    ['c2', 'p', 't2'],
  ])
  projectEvents._emit('project:deleted', 'p')
  expect(both()).toEqual([[], []])
})

function fillTables() {
  for (const id of ['p', 'q']) run(db.insertInto('projects').values({ id, name: `shop ${id}`, path: `/${id}` }))
  const tasks = [
    { id: 'old', last_interacted_at: '2030-01-01 00:00:00', linked_issue: JSON.stringify(issue) },
    { id: 'never', linked_issue: '{broken' },
    { id: 'new', last_interacted_at: '2030-01-02 00:00:00', project_id: 'q' },
    { id: 'archived', last_interacted_at: '2030-01-03 00:00:00', archived_at: '2030-01-03 00:00:00' },
  ]
  for (const row of tasks) {
    run(db.insertInto('tasks').values({ project_id: 'p', name: `task ${row.id}`, status: 'in_progress', ...row }))
  }
  for (const id of ['c1', 'c2']) {
    const row = { id, project_id: 'p', task_id: 'old', title: `talk ${id}`, last_interacted_at: `2030-01-0${id[1]}` }
    run(db.insertInto('conversations').values(row))
  }
}

test('a blank query returns what was used last', () => {
  fillTables()
  const recent = (context?: SearchRequest['context']) =>
    searchService.search({ query: ' ', context }).map(({ kind, id, title }) => [kind, id, title].join())
  expect(recent()).toEqual(['task,new,task new', 'task,old,task old', 'task,never,task never'])
  expect(recent({ projectId: 'p', taskId: 'old' })).toEqual([
    'task,old,task old',
    'task,never,task never',
    'conversation,c2,talk c2',
    'conversation,c1,talk c1',
  ])
})

test('the index is rebuilt when it does not match the tables', () => {
  fillTables()
  searchService.backfill()
  const found = () => [find('task'), find('shop'), find('talk', { taskId: 'old' }), find('#42')]
  const everything = [['never', 'new', 'old'], ['p', 'q'], ['c1', 'c2'], ['old']]
  expect(found()).toEqual(everything)

  sqlite().exec("INSERT INTO search_index (item_type, item_id, title) VALUES ('task', 'gone', 'shop')")
  searchService.backfill()
  expect(found()).toEqual(everything)
})
