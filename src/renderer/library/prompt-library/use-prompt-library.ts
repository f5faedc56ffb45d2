import { queryOptions, useIsMutating, useMutation, useQuery, useQueryClient } from '@tanstack/react-query'

import type { PromptLibraryPrompt } from '#shared/prompts.ts'

import { rpc } from '../../core/rpc/index.ts'
import { toast } from '../../core/toast/index.ts'

/** Only this window changes the prompts, so the cached list stays valid for long. */
const STALE_AFTER_MS = 5 * 60_000

const promptLibraryQueryKey = ['promptLibrary']
const query = queryOptions({
  queryKey: promptLibraryQueryKey,
  queryFn: () => rpc.promptLibrary.get(),
  staleTime: STALE_AFTER_MS,
})
const NONE: PromptLibraryPrompt[] = []

type Change = (prompts: PromptLibraryPrompt[]) => PromptLibraryPrompt[]

/** The person's saved prompts, in the person's own order. */
export function usePromptLibrary() {
  const cache = useQueryClient()
  const { data, isPending, error, refetch } = useQuery(query)
  const { mutate } = useMutation({
    mutationKey: promptLibraryQueryKey,
    // One after the other, so that an older list never replaces a newer one.
    scope: { id: 'promptLibrary' },
    onMutate: async ({ prompts }: { prompts: PromptLibraryPrompt[]; change: Change }) => {
      await cache.cancelQueries(query)
      const before = cache.getQueryData(query.queryKey)
      cache.setQueryData(query.queryKey, prompts)
      return { before }
    },
    mutationFn: ({ prompts }) => rpc.promptLibrary.update(prompts),
    onError: (_error, { change }, shown) => {
      cache.setQueryData(query.queryKey, shown?.before)
      toast({
        title: 'Failed to save prompts',
        description: 'The list is as it was before.',
        variant: 'destructive',
        // Only this action still has the text of a new prompt.
        isLasting: true,
        action: { label: 'Try again', onClick: () => update(change) },
      })
    },
    onSettled: () => {
      // While another change is being saved, the stored list is behind the one on screen.
      if (cache.isMutating({ mutationKey: promptLibraryQueryKey }) > 1) return undefined
      return cache.invalidateQueries(query)
    },
  })
  const isSaving = useIsMutating({ mutationKey: promptLibraryQueryKey }) > 0

  /** Saves the changed list, which is shown at once. Does nothing before the list has loaded, as it would be lost. */
  function update(change: Change): void {
    const prompts = cache.getQueryData(query.queryKey)
    if (prompts) mutate({ prompts: change(prompts), change })
  }
  return {
    value: data ?? NONE,
    isLoading: isPending,
    isLoaded: data !== undefined,
    error,
    isSaving,
    update,
    reload: refetch,
  }
}
