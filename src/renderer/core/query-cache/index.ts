import { focusManager, QueryClient } from '@tanstack/react-query'

/**
 * Answers of the main process that several screens share. It answers without a network too, and what it
 * refuses it would refuse again.
 */
export const queryClient = new QueryClient({
  defaultOptions: { queries: { networkMode: 'always', retry: false }, mutations: { networkMode: 'always' } },
})

// A person who comes back from another window may have signed in somewhere there. By itself, the library only hears of a
// window that could not be seen.
focusManager.setEventListener(lookAgain => {
  const listen = () => lookAgain()
  addEventListener('focus', listen)
  addEventListener('visibilitychange', listen)
  return () => {
    removeEventListener('focus', listen)
    removeEventListener('visibilitychange', listen)
  }
})
