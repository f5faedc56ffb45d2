import type { SearchResult } from '#shared/search.ts'

/** What belongs to the current project comes first, then what fits best. */
export function applyContextAffinity(items: SearchResult[], { projectId }: { projectId?: string }): SearchResult[] {
  const isElsewhere = (item: SearchResult) => Number(projectId === undefined || item.projectId !== projectId)
  return items.toSorted((a, b) => isElsewhere(a) - isElsewhere(b) || a.score - b.score)
}

/** Whether the title holds every typed word. */
export function isMeantBy(text: string, title: string): boolean {
  return text
    .toLowerCase()
    .split(/\s+/)
    .every(word => title.toLowerCase().includes(word))
}

/** Those that are meant by the text come first. None is left out, so that all can be found by looking, too. */
export function matchingFirst<T extends { title: string }>(items: T[], text: string): T[] {
  const meant: T[] = []
  const rest: T[] = []
  for (const item of items) {
    if (isMeantBy(text, item.title)) meant.push(item)
    else rest.push(item)
  }
  // The same list where nothing moves: then nothing of it is drawn again.
  return meant.length === 0 || rest.length === 0 ? items : [...meant, ...rest]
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
