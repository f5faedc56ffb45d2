import type { SearchResult } from '#shared/search.ts'

/** Sorts results of the current project first, then by score. */
export function applyContextAffinity(items: SearchResult[], { projectId }: { projectId?: string }): SearchResult[] {
  const isElsewhere = (item: SearchResult) => Number(projectId === undefined || item.projectId !== projectId)
  return items.toSorted((a, b) => isElsewhere(a) - isElsewhere(b) || a.score - b.score)
}

/** Whether the title contains every typed word. */
export function isMeantBy(text: string, title: string): boolean {
  return text
    .toLowerCase()
    .split(/\s+/)
    .every(word => title.toLowerCase().includes(word))
}

/** Moves matching items to the front. The others stay in the list, so that people can still browse them. */
export function matchingFirst<T extends { title: string }>(items: T[], text: string): T[] {
  const meant: T[] = []
  const rest: T[] = []
  for (const item of items) {
    if (isMeantBy(text, item.title)) meant.push(item)
    else rest.push(item)
  }
  // Returns the same array when the order does not change, which avoids rendering it again.
  return meant.length === 0 || rest.length === 0 ? items : [...meant, ...rest]
}

interface Ranked {
  kind: string
  id: string
}

/**
 * Merges ranked lists by reciprocal rank fusion: an item scores higher the further up it stands, and the more lists
 * contain it. A larger `k` gives the first places less weight.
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
