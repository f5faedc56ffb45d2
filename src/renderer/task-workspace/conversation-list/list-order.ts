import type { Conversation } from '#shared/conversations.ts'

type Used = Pick<Conversation, 'id' | 'lastInteractedAt'>

function lastUse({ lastInteractedAt }: Used): number {
  return Date.parse(lastInteractedAt ?? '') || 0
}

/**
 * Ids of conversations, the one that was used last first, or in the order into which the person has dragged them.
 * Those that came later stand above that order.
 */
export function orderConversations(conversations: Used[], manualOrder: string[] | undefined): string[] {
  const ids = conversations.toSorted((a, b) => lastUse(b) - lastUse(a)).map(({ id }) => id)
  if (!manualOrder) return ids
  const known = new Set(ids)
  return [...ids.filter(id => !manualOrder.includes(id)), ...manualOrder.filter(id => known.has(id))]
}

/** Moves one into a gap: gap 0 lies before the first, and the last gap behind the last. */
export function reorderIds(ids: string[], fromId: string, toGap: number): string[] {
  const before = ids.slice(0, toGap).filter(id => id !== fromId)
  const after = ids.slice(toGap).filter(id => id !== fromId)
  return ids.includes(fromId) ? [...before, fromId, ...after] : ids
}
