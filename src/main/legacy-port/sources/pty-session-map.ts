import { randomUUID } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'

import { errorMessage } from '#shared/error-message.ts'

import { isJsonObject } from '../../agents/config-files/index.ts'
import { log } from '../../core/log/index.ts'
import { toTrimmedString } from './legacy-rows.ts'

/** How far the times in the ids of a conversation and of its task may be apart. */
const MAX_OPTIMISTIC_MAIN_TIMESTAMP_DRIFT_MS = 5000
const OPTIMISTIC_TASK = /^optimistic-\s*([+-]?\d+)/
const UUID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i
const RESUME_UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i

interface Timed {
  timestampMs: number
  value: string
}

/**
 * What the first generation noted about its terminals. It named them by agent and conversation, or by agent and task for
 * a task's main conversation: `claude-chat-<conversation>` and `claude-main-<task>`.
 */
interface Names {
  byConversation: Map<string, string>
  byTask: Map<string, string>
  /** Tasks that had a preliminary id, which tells only when they were made. */
  byTime: Timed[]
}

export interface LegacyPtySessionTargets {
  /** The ids by which Claude Code resumes its sessions. */
  resumeIds: Names
  /** By agent: the ids of the terminals, after which their tmux sessions are named. */
  ptyIds: Map<string, Names>
}

const noNames = (): Names => ({ byConversation: new Map(), byTask: new Map(), byTime: [] })

/** Reads what the file says about each terminal. Without a readable file, nothing is known. */
export function readLegacyPtySessionTargets(userDataPath: string): LegacyPtySessionTargets {
  const targets: LegacyPtySessionTargets = { resumeIds: noNames(), ptyIds: new Map() }
  for (const [ptyId, entry] of Object.entries(readMap(join(userDataPath, 'pty-session-map.json')))) {
    const key = parseLegacyPtyKey(ptyId)
    if (!key) continue
    const providerId = key.providerId.toLowerCase()
    const ofProvider = targets.ptyIds.get(providerId) ?? noNames()
    targets.ptyIds.set(providerId, ofProvider)
    addName(ofProvider, key, ptyId)

    if (key.providerId !== 'claude' || !isJsonObject(entry)) continue
    const resumeId = [entry.uuid, entry.resumeTarget, entry.target].map(toTrimmedString).find(id => id !== undefined)
    if (resumeId !== undefined && RESUME_UUID.test(resumeId)) addName(targets.resumeIds, key, resumeId)
  }
  return targets
}

function readMap(path: string): Record<string, unknown> {
  if (!existsSync(path)) return {}
  try {
    const map: unknown = JSON.parse(readFileSync(path, 'utf8'))
    return isJsonObject(map) ? map : {}
  } catch (error) {
    const details = { mapPath: path, error: errorMessage(error) }
    log.warn('legacy-port: conversations: failed to parse legacy pty-session-map.json', details)
    return {}
  }
}

interface PtyKey {
  providerId: string
  kind: 'chat' | 'main'
  /** The id of the conversation or the task. */
  id: string
}

function parseLegacyPtyKey(ptyId: string): PtyKey | undefined {
  // No agent's name contains a separator, but names of tasks can.
  const [, providerId, kind, rest = ''] = /^(.+?)-(chat|main)-(.*)$/s.exec(ptyId) ?? []
  const id = rest.trim()
  return providerId && id !== '' ? { providerId, kind: kind as PtyKey['kind'], id } : undefined
}

/** The first entry for an id counts. */
function addName(names: Names, { kind, id }: PtyKey, value: string): void {
  const known = kind === 'chat' ? names.byConversation : names.byTask
  if (known.has(id)) return
  known.set(id, value)
  const time = kind === 'main' ? OPTIMISTIC_TASK.exec(id)?.[1] : undefined
  if (time !== undefined) names.byTime.push({ timestampMs: Number(time), value })
}

interface LegacyConversation {
  id: string
  taskId: string
  provider: string | undefined
}

/**
 * Returns the id for the imported conversation. Claude Code names its session by the conversation's id, which has to be
 * a UUID. So the conversation gets the id of the session that it had, or else a new one.
 */
export function pickConversationIdForInsert(
  conversation: LegacyConversation,
  existingIds: ReadonlySet<string>,
  { resumeIds }: LegacyPtySessionTargets,
): string {
  if (conversation.provider?.toLowerCase() !== 'claude') return conversation.id
  const ownId = UUID.test(conversation.id) ? conversation.id : randomUUID()
  const resumeId = findName(resumeIds, conversation)
  if (resumeId === undefined) return ownId
  if (!existingIds.has(resumeId)) return resumeId
  log.warn('legacy-port: conversations: claude resume uuid collides, falling back to legacy id', {
    legacyConversationId: conversation.id,
    legacyTaskId: conversation.taskId,
    candidateResumeUuid: resumeId,
  })
  return ownId
}

/** Returns the id of the terminal in which the conversation ran. */
export function pickLegacyPtyIdForConversation(
  conversation: LegacyConversation,
  { ptyIds }: LegacyPtySessionTargets,
): string | undefined {
  const names = ptyIds.get(conversation.provider?.toLowerCase() ?? '')
  return names && findName(names, conversation)
}

function findName({ byConversation, byTask, byTime }: Names, { id, taskId }: LegacyConversation): string | undefined {
  const name = byConversation.get(id) ?? byTask.get(taskId)
  if (name !== undefined || byTask.size === 0) return name
  // The id of a conversation is made of its task's first id and the time: `conv-<task>-<milliseconds>`.
  const [, firstTaskId = '', time] = /^(?:conv-(.+))?.*?-(\d{10,})$/s.exec(id) ?? []
  return byTask.get(firstTaskId.trim()) ?? findNearest(byTime, Number(time))
}

/** Returns undefined if two are equally near. */
function findNearest(names: readonly Timed[], time: number): string | undefined {
  const near = names
    .map(({ timestampMs, value }) => ({ value, distance: Math.abs(timestampMs - time) }))
    .filter(({ distance }) => distance <= MAX_OPTIMISTIC_MAIN_TIMESTAMP_DRIFT_MS)
    .toSorted((a, b) => a.distance - b.distance)
  return near[0]?.distance === near[1]?.distance ? undefined : near[0]?.value
}
