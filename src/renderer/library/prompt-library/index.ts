import { queryOptions, useIsMutating, useMutation, useQuery, useQueryClient } from '@tanstack/react-query'

import type { PromptLibraryPrompt } from '#shared/prompts.ts'

import { rpc } from '../../core/rpc/index.ts'

/** Only this window changes the prompts, so the cached list stays valid for long. */
const STALE_AFTER_MS = 5 * 60_000

const promptLibraryQueryKey = ['promptLibrary']
const query = queryOptions({
  queryKey: promptLibraryQueryKey,
  queryFn: () => rpc.promptLibrary.get(),
  staleTime: STALE_AFTER_MS,
})
const NONE: PromptLibraryPrompt[] = []

/** The person's saved prompts, in the person's own order. */
export function usePromptLibrary() {
  const cache = useQueryClient()
  const { data = NONE, isPending } = useQuery(query)
  const { mutate } = useMutation({
    mutationKey: promptLibraryQueryKey,
    onMutate: async (prompts: PromptLibraryPrompt[]) => {
      await cache.cancelQueries(query)
      const before = cache.getQueryData(query.queryKey)
      cache.setQueryData(query.queryKey, prompts)
      return { before }
    },
    mutationFn: prompts => rpc.promptLibrary.update(prompts),
    onError: (_error, _prompts, shown) => cache.setQueryData(query.queryKey, shown?.before),
    onSettled: () => cache.invalidateQueries(query),
  })
  const isSaving = useIsMutating({ mutationKey: promptLibraryQueryKey }) > 0
  return { value: data, isLoading: isPending, isSaving, update: mutate }
}
