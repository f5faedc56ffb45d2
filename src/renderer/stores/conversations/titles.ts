import type { Conversation } from '#shared/conversations.ts'

/** Returns the agent's id as it is written in titles. */
export function capitalizeProviderId(providerId: string): string {
  return providerId.charAt(0).toUpperCase() + providerId.slice(1)
}

/**
 * Returns the number in a default title such as "Claude (2)", or undefined if the title is not this agent's default.
 */
export function parseDefaultTitleIndex(title: string, providerId: string): number | undefined {
  const prefix = `${providerId} (`
  if (!title.toLowerCase().startsWith(prefix.toLowerCase())) return undefined
  const digits = /^([1-9]\d*)\)$/.exec(title.slice(prefix.length))?.[1]
  return digits !== undefined && String(Number(digits)) === digits ? Number(digits) : undefined
}

function defaultTitle(providerId: string, index: number): string {
  return `${capitalizeProviderId(providerId)} (${index})`
}

/** Returns the first default title that is not in use, such as "Claude (2)". */
export function nextDefaultConversationTitle(
  providerId: string,
  conversations: Iterable<Pick<Conversation, 'providerId' | 'title'>>,
): string {
  const taken = new Set<number | undefined>()
  for (const each of conversations) {
    if (each.providerId === providerId) taken.add(parseDefaultTitleIndex(each.title, providerId))
  }
  let index = 1
  while (taken.has(index)) index++
  return defaultTitle(providerId, index)
}

/** Writes default titles in the same form, whatever case they were stored in. */
export function formatConversationTitleForDisplay(providerId: string | null, title: string): string {
  const index = providerId === null ? undefined : parseDefaultTitleIndex(title, providerId)
  return providerId === null || index === undefined ? title : defaultTitle(providerId, index)
}
