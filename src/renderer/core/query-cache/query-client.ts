import { focusManager, QueryClient } from '@tanstack/react-query'

/**
 * Caches answers of the main process that several screens use. The main process also answers offline, and retrying a
 * failed request would not help.
 */
export const queryClient = new QueryClient({
  defaultOptions: { queries: { networkMode: 'always', retry: false }, mutations: { networkMode: 'always' } },
})

// The person may have signed in somewhere in another window, so data is refetched on focus. By default the library only
// listens to `visibilitychange`.
focusManager.setEventListener(lookAgain => {
  const listen = () => lookAgain()
  addEventListener('focus', listen)
  addEventListener('visibilitychange', listen)
  return () => {
    removeEventListener('focus', listen)
    removeEventListener('visibilitychange', listen)
  }
})
