import type { Conversation } from '#shared/conversations.ts'

type Used = Pick<Conversation, 'id' | 'lastInteractedAt'>

function lastUse({ lastInteractedAt }: Used): number {
  return Date.parse(lastInteractedAt ?? '') || 0
}

/**
 * Returns the ids of conversations, the most recently used first, or in the person's own order. New conversations come
 * before that order.
 */
export function orderConversations(conversations: Used[], manualOrder: string[] | undefined): string[] {
  const ids = conversations.toSorted((a, b) => lastUse(b) - lastUse(a)).map(({ id }) => id)
  if (!manualOrder) return ids
  const known = new Set(ids)
  return [...ids.filter(id => !manualOrder.includes(id)), ...manualOrder.filter(id => known.has(id))]
}

/** Moves an id to a gap between others. Gap 0 is before the first one. */
export function reorderIds(ids: string[], fromId: string, toGap: number): string[] {
  const before = ids.slice(0, toGap).filter(id => id !== fromId)
  const after = ids.slice(toGap).filter(id => id !== fromId)
  return ids.includes(fromId) ? [...before, fromId, ...after] : ids
}
