/*
 * Checks how ids of conversations and terminals are found in the map that the first generation
 * wrote. Each case writes a map to one shared folder, reads it back through the real reader and
 * asks for the id of one conversation. The last test deletes that folder, so tests that write a
 * map have to come before it.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { afterEach, expect, test } from 'vitest'

import { expectLogged } from '../../../../tests/support/logs.ts'
import {
  pickConversationIdForInsert,
  pickLegacyPtyIdForConversation,
  readLegacyPtySessionTargets,
} from './pty-session-map.ts'

const folder = mkdtempSync(join(tmpdir(), 'tolvan-map-'))
afterEach(() => rmSync(join(folder, 'pty-session-map.json'), { force: true }))

/**
 * A text is written as it is, which allows a file that is no valid JSON.
 */
function read(map: unknown) {
  writeFileSync(join(folder, 'pty-session-map.json'), typeof map === 'string' ? map : JSON.stringify(map))
  return readLegacyPtySessionTargets(folder)
}

/**
 * The two ids differ in case, version and variant digit, and both have to pass as ids of sessions.
 */
const A = 'aaaaaaaa-0000-4000-8000-000000000000'
const B = 'BBBBBBBB-0000-1000-B000-000000000000'
const TIME = 1_712_345_678_901

/** Entries of tasks that were made so many milliseconds before or after the conversation. */
const near = (...distances: number[]) =>
  Object.fromEntries(distances.map((ms, i) => [`claude-main-optimistic-${TIME + ms}`, { uuid: [A, B][i] }]))

// The columns are a title, the map, the conversation's id and the expected session; undefined
// stands for a new random id. In `conv--<time>` no task id can be read, so only the time counts:
// tasks 1000 ms before and 3000 ms after are both within 5000 ms, and the first is nearer.
test.each([
  ['the conversation comes before its task', { 'claude-main-t': { uuid: A }, 'claude-chat-c': { target: B } }, 'c', B],
  ['the first entry counts', { 'claude-chat- c': { uuid: A }, 'claude-chat-c': { uuid: B } }, 'c', A],
  ['the task', { 'claude-main-t': { resumeTarget: A } }, 'c', A],
  ['a task whose name contains a separator', { 'claude-main-fix-chat-t': { uuid: A } }, `conv-fix-chat-t-${TIME}`, A],
  ["the task's first id", { 'claude-main-old-1': { uuid: A } }, `conv-old-1-${TIME}`, A],
  ['the nearest task', near(-1000, 3000), `conv--${TIME}`, A],
  ['two tasks that are equally near', near(-1000, 1000), `x-${TIME}`, undefined],
  ['a task that is just near enough', near(5000), `x-${TIME}`, A],
  ['a task that is too far', near(-5001), `x-${TIME}`, undefined],
  ['a text that is no id, whatever else there is', { 'claude-chat-c': { uuid: 'x', target: A } }, 'c', undefined],
  ['an id of another kind', { 'claude-chat-c': { uuid: A.replace('4000', '7000') } }, 'c', undefined],
  ['another agent', { 'codex-chat-c': { uuid: A }, 'Claude-chat-c': { uuid: A } }, 'c', undefined],
  ['a list', ['claude-chat-c'], 'c', undefined],
])('the id of the session of Claude Code: %s', (_, map, id, expected) => {
  // The conversation's agent is matched in any case, but the map's key has to begin with "claude"
  // in small letters to give a session.
  const conversation = { id, taskId: 't', provider: 'Claude' }
  // Claude Code accepts nothing else.
  const newId = expect.stringMatching(/^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/)
  expect(pickConversationIdForInsert(conversation, new Set(), read(map))).toEqual(expected ?? newId)
  expect(pickConversationIdForInsert({ ...conversation, provider: 'codex' }, new Set(), read(map))).toBe(id)
})

test('a conversation of Claude Code keeps its own id if that is a UUID', () => {
  expectLogged(/claude resume uuid collides/)
  const conversation = { id: B, taskId: 't', provider: 'claude' }
  expect(pickConversationIdForInsert(conversation, new Set(), read({}))).toBe(B)
  // The session A belongs to the task but is already taken, so the conversation falls back to its
  // own id and a warning is logged.
  expect(pickConversationIdForInsert(conversation, new Set([A]), read({ 'claude-main-t': { uuid: A } }))).toBe(B)
})

test('the terminal is found for every agent', () => {
  // Only the keys matter for terminals, so the values are of kinds that hold no session. The last
  // key has no id after its separator and is ignored.
  const targets = read({
    'Codex-chat-c': null,
    'codex-main-t': [],
    [`codex-main-optimistic-${TIME}`]: 1,
    'codex-chat-': {},
  })
  const find = (id: string, taskId: string, provider?: string) =>
    pickLegacyPtyIdForConversation({ id, taskId, provider }, targets)
  // The agent is compared in small letters, but the terminal's id comes back as it was written,
  // since the tmux session is named after it.
  expect(find('c', 't', 'codex')).toBe('Codex-chat-c')
  expect(find('d', 't', 'CODEX')).toBe('codex-main-t')
  // Neither id is known, so the time decides: the two are 10 ms apart.
  expect(find(`d-${TIME + 10}`, 'x', 'codex')).toBe(`codex-main-optimistic-${TIME}`)
  expect([find('c', 't', 'claude'), find('c', 't')]).toEqual([undefined, undefined])
})

test('a file that cannot be read tells nothing', () => {
  expectLogged(/failed to parse legacy pty-session-map.json/)
  expect(read('{').ptyIds.size).toBe(0)
  // A missing file gives the same empty result as a broken one, but without a warning.
  rmSync(folder, { recursive: true })
  expect(readLegacyPtySessionTargets(folder).ptyIds.size).toBe(0)
})
