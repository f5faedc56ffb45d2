import type { SearchKind, SearchResult } from '#shared/search.ts'

import { sqlite, transaction } from '../../core/db/index.ts'
import type { Entry } from './entries.ts'
import { hiddenWords, literalQuery, prefixQuery } from './full-text-query.ts'

const MAX_HITS = 30
/**
 * Ranking more entries would block the process for longer than a frame. For such short queries the newest entries are
 * returned.
 */
const MAX_RANKED = 5000

/** The best results for the typed text. Conversations are found only in the task to which they belong. */
export function matchText(text: string, taskId: string | undefined): SearchResult[] {
  try {
    return match(prefixQuery(text), taskId)
  } catch (error) {
    // A quotation mark means the engine's own syntax, and the person may still be typing it.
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

/** Projects first, since there are few, then the conversations of the current task, then tasks. */
function findNewest(query: string, taskId: string | undefined): SearchResult[] {
  const newest = sqlite().prepare(
    `SELECT ${RESULT} FROM search_index WHERE search_index MATCH ? ORDER BY rowid DESC LIMIT ${MAX_RANKED / 10}`,
  )
  const find = (kind: SearchKind) => newest.all(`(${query}) AND item_type:${kind}`) as unknown as SearchResult[]
  const inTask = taskId ? find('conversation').filter(hit => hit.taskId === taskId) : []
  const hits = [...find('project'), ...inTask, ...find('task')]
  // Lower scores are better, as for ranked results.
  return hits.slice(0, MAX_HITS).map((hit, index) => ({ ...hit, score: index - MAX_HITS }))
}

/** Adds an entry, and replaces an earlier one of the same kind and id. */
export function putEntry(entry: Entry): void {
  transaction(() => {
    removeEntry(entry.kind, entry.id)
    insertEntries([entry])
  })
}

export function removeEntry(kind: SearchKind, id: string): void {
  sqlite().prepare('DELETE FROM search_index WHERE item_type = ? AND item_id = ?').run(kind, id)
}

/** Removes a project or task and everything that belongs to it. */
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
    insert.run(kind, id, projectId, taskId, title, `${keywords}${hiddenWords(`${title} ${keywords}`)}`)
}

/** Whether the number of entries equals the number of things that can be found. */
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
