import type { SearchResult } from '../../../shared/search.ts'

/** What belongs to the current project comes first, then what fits best. */
export function applyContextAffinity(items: SearchResult[], { projectId }: { projectId?: string }): SearchResult[] {
  const isElsewhere = (item: SearchResult) => Number(projectId === undefined || item.projectId !== projectId)
  return items.toSorted((a, b) => isElsewhere(a) - isElsewhere(b) || a.score - b.score)
}

interface Ranked {
  kind: string
  id: string
}

/**
 * Joins ranked lists by reciprocal rank fusion: an item counts for more the further up it stands, and the more lists
 * it is in. `k` keeps the first places from outweighing everything.
 */
export function rrf<T extends Ranked>(lists: T[][], k = 60): T[] {
  const fused = new Map<string, { item: T; score: number }>()
  for (const list of lists) {
    for (const [position, item] of list.entries()) {
      const key = `${item.kind}:${item.id}`
      const entry = fused.get(key) ?? { item, score: 0 }
      entry.score += 1 / (k + position + 1)
      fused.set(key, entry)
    }
  }
  return [...fused.values()].toSorted((a, b) => b.score - a.score).map(({ item }) => item)
}
