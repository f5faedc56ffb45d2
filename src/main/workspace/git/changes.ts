import type { ChangeKind, ChangeStatus, FileChange } from '#shared/git.ts'

import { splitNul } from './runner.ts'

interface LineCounts {
  additions: number
  deletions: number
}

/** Translates git's status letters: `XY` of a status, or a single letter of a diff, with or without a score. */
export function mapStatus(code: string): ChangeStatus {
  if (code.includes('U') || code === 'AA' || code === 'DD') return 'conflicted'
  if (/[A?]/.test(code)) return 'added'
  if (code.includes('D')) return 'deleted'
  if (code.includes('R')) return 'renamed'
  return 'modified'
}

/** Takes git's modes of a file before and after the change. */
function kindOf(before: string, after: string): ChangeKind | undefined {
  if ([before, after].includes('160000')) return 'submodule'
  if ([before, after].includes('120000')) return 'link'
  if (before === '100644' && after === '100755') return 'executable'
  return before === '100755' && after === '100644' ? 'not-executable' : undefined
}

function countLines(items: string[]): Map<string, LineCounts> {
  const counts = new Map<string, LineCounts>()
  for (let i = 0; i < items.length; i++) {
    const [added = '', deleted = '', ...name] = (items[i] ?? '').split('\t')
    // For a renamed file the name is empty here, and its old and new paths follow.
    const path = name.join('\t') || items[(i += 2)]
    if (path === undefined) break
    const before = counts.get(path)
    counts.set(path, {
      additions: (before?.additions ?? 0) + (Number.parseInt(added, 10) || 0),
      deletions: (before?.deletions ?? 0) + (Number.parseInt(deleted, 10) || 0),
    })
  }
  return counts
}

/** Reads `--raw --numstat -z`: all files with their modes and status first, then all line counts. */
export function parseChanges(text: string): FileChange[] {
  const items = splitNul(text)
  const changes = new Map<string, Pick<FileChange, 'status' | 'oldPath' | 'kind'>>()
  let i = 0
  while (items[i]?.startsWith(':')) {
    const [before = '', after = '', , , code = ''] = items[i++]!.slice(1).split(' ')
    // Renames and copies name the old path first.
    const source = /^[RC]/.test(code) ? items[i++] : undefined
    const path = items[i++]
    const status = mapStatus(code)
    // A file in conflict is listed a second time, as modified.
    if (path !== undefined && !changes.has(path))
      changes.set(path, { status, oldPath: status === 'renamed' ? source : undefined, kind: kindOf(before, after) })
  }
  const counts = countLines(items.slice(i))
  return [...changes].map(([path, change]) => ({ path, ...change, additions: 0, deletions: 0, ...counts.get(path) }))
}
