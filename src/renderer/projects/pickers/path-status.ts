import { useQuery } from '@tanstack/react-query'

import type { ProjectPathStatus } from '#shared/projects.ts'

import { rpc } from '../../core/rpc/index.ts'
import type { ProjectKind } from '../../stores/projects/index.ts'

/** Paths on a host are typed, and each check is a request to the host. */
const TYPING_MS = 250

/** Checks what exists at the picked path. Does nothing until there is a path and a machine. */
export function usePathStatus(
  kind: ProjectKind | undefined,
  path: string,
): { status: ProjectPathStatus | undefined; isChecking: boolean } {
  const connectionId = kind?.type === 'ssh' ? kind.connectionId : undefined
  const isEnabled = kind !== undefined && path.trim() !== ''
  const { data, isPending } = useQuery({
    queryKey: ['projectPathStatus', kind?.type, connectionId, path],
    queryFn: async ({ signal }) => {
      if (!connectionId) return rpc.projects.getLocalProjectPathStatus(path)
      await new Promise(resolve => setTimeout(resolve, TYPING_MS))
      signal.throwIfAborted()
      return rpc.projects.getSshProjectPathStatus(path, connectionId)
    },
    enabled: isEnabled,
  })
  return { status: data, isChecking: isEnabled && isPending }
}
