import type { SearchKind, SearchResult } from '#shared/search.ts'

import { sqlite, transaction } from '../../core/db/index.ts'
import type { Entry } from './entries.ts'
import { literalQuery, prefixQuery } from './full-text-query.ts'

const MAX_HITS = 30
/** To rank more takes longer than a frame, in which terminals wait. Whoever has typed so little gets the newest. */
const MAX_RANKED = 5000

/** The best hits for what was typed. Conversations are hits only in the task that they belong to. */
export function matchText(text: string, taskId: string | undefined): SearchResult[] {
  try {
    return match(prefixQuery(text), taskId)
  } catch (error) {
    // Whoever types a quotation mark uses the engine's syntax, and may not be done with it.
    if (text.includes('"')) throw error
    return match(literalQuery(text), taskId)
  }
}

const RESULT = `item_type AS kind, item_id AS id, project_id AS projectId, task_id AS taskId, title, '' AS subtitle`

function match(query: string, taskId: string | undefined): SearchResult[] {
  if (query === '') return []
  const matches = `SELECT rowid FROM search_index WHERE search_index MATCH ? LIMIT ${MAX_RANKED + 1}`
  if (Number(sqlite().prepare(`SELECT count(*) AS count FROM (${matches})`).get(query)?.count) > MAX_RANKED) {
    return findNewest(query, taskId)
  }
  const hits = sqlite().prepare(
    `SELECT ${RESULT}, bm25(search_index) AS score FROM search_index
     WHERE search_index MATCH ? AND (item_type IN ('project', 'task') OR task_id = ?)
     ORDER BY score LIMIT ${MAX_HITS}`,
  )
  return hits.all(query, taskId ?? null) as unknown as SearchResult[]
}

/** Projects first, of which there are few, then the conversations of the task in view. */
function findNewest(query: string, taskId: string | undefined): SearchResult[] {
  const newest = sqlite().prepare(
    `SELECT ${RESULT} FROM search_index WHERE search_index MATCH ? ORDER BY rowid DESC LIMIT ${MAX_RANKED / 10}`,
  )
  const find = (kind: SearchKind) => newest.all(`(${query}) AND item_type:${kind}`) as unknown as SearchResult[]
  const inTask = taskId ? find('conversation').filter(hit => hit.taskId === taskId) : []
  const hits = [...find('project'), ...inTask, ...find('task')]
  // The lower, the better, as with those that are ranked.
  return hits.slice(0, MAX_HITS).map((hit, index) => ({ ...hit, score: index - MAX_HITS }))
}

/** Writes an entry in the place of an earlier one of the same kind and id. */
export function putEntry(entry: Entry): void {
  transaction(() => {
    removeEntry(entry.kind, entry.id)
    insertEntries([entry])
  })
}

export function removeEntry(kind: SearchKind, id: string): void {
  sqlite().prepare('DELETE FROM search_index WHERE item_type = ? AND item_id = ?').run(kind, id)
}

/** Removes a project or task with all that belongs to it. */
export function removeEntryWithContent(kind: 'project' | 'task', id: string): void {
  sqlite().prepare(`DELETE FROM search_index WHERE (item_type = ? AND item_id = ?) OR ${kind}_id = ?`).run(kind, id, id)
}

export function replaceAllEntries(entries: Entry[]): void {
  transaction(() => {
    sqlite().exec('DELETE FROM search_index')
    insertEntries(entries)
  })
}

function insertEntries(entries: Entry[]): void {
  const insert = sqlite().prepare(
    'INSERT INTO search_index (item_type, item_id, project_id, task_id, title, keywords) VALUES (?, ?, ?, ?, ?, ?)',
  )
  for (const { kind, id, projectId, taskId, title, keywords } of entries)
    insert.run(kind, id, projectId, taskId, title, keywords)
}

/** Whether there are as many entries as there are things to find. */
export function isComplete(): boolean {
  const counts = sqlite()
    .prepare(
      `SELECT (SELECT count(*) FROM search_index) AS entries,
         (SELECT count(*) FROM projects) + (SELECT count(*) FROM tasks WHERE archived_at IS NULL)
           + (SELECT count(*) FROM conversations) AS things`,
    )
    .get()
  return counts?.entries === counts?.things
}
