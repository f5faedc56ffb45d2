import { QueryClient } from '@tanstack/react-query'

/**
 * Answers of the main process that several screens share. It answers without a network too, and what it
 * refuses it would refuse again.
 */
export const queryClient = new QueryClient({
  defaultOptions: { queries: { networkMode: 'always', retry: false }, mutations: { networkMode: 'always' } },
})
