import { deepLinkOpenedChannel } from '#shared/events.ts'
import { DEEP_LINK_SCHEME } from '#shared/product.ts'

import { events } from '../events/index.ts'

/** A link that arrived before the page was listening. Only the latest one is kept. */
let pendingDeepLink: string | null = null
/** The page listens from the moment it has asked for the pending link. */
let pageListens = false

/** Sends the first deep link among the command-line arguments to the window. */
export function deliverDeepLink(args: string[]): void {
  const url = args.find(arg => arg.startsWith(`${DEEP_LINK_SCHEME}://`))
  if (!url) return
  if (pageListens) events.emit(deepLinkOpenedChannel, { url })
  else pendingDeepLink = url
}

export function consumePendingDeepLink(): string | null {
  pageListens = true
  const url = pendingDeepLink
  pendingDeepLink = null
  return url
}

/** The page is closed or reloaded: links wait until the next one asks for them. */
export function forgetPage(): void {
  pageListens = false
}
