import { useQuery } from '@tanstack/react-query'

import { showModalAbove } from '../../core/modal-host/index.ts'
import { modalRegistry } from '../../core/modals/index.ts'
import { rpc } from '../../core/rpc/index.ts'
import { toast } from '../../core/toast/index.ts'

/** The person may sign in elsewhere, such as in a terminal. */
const STALE_AFTER_MS = 30_000

export function useGithubContext() {
  const { data } = useQuery({
    queryKey: ['github:status'],
    queryFn: () => rpc.github.getStatus(),
    staleTime: STALE_AFTER_MS,
  })
  const authenticated = data?.authenticated ?? false
  return {
    authenticated,
    needsGhAuth: data !== undefined && !authenticated,
    handleGithubConnect: modalRegistry.githubDeviceFlowModal && connect,
  }
}

function connect(): void {
  const onError = (description: string) =>
    toast({ title: 'Authentication Failed', description, variant: 'destructive' })
  showModalAbove('githubDeviceFlowModal', { onError })
  void rpc.github.auth()
}
