/*
 * Reads the MCP servers and the agents that can have them, and offers the changes to them as plain
 * functions. Servers and agents are cached under separate keys, so either can be replaced or
 * fetched again alone. A change first waits for the main process, where a failure surfaces as an
 * exception, and then marks the server list as stale so that the screen follows what was stored.
 */
import { queryOptions, useMutation, useQuery, useQueryClient } from '@tanstack/react-query'

import type { McpServer } from '#shared/mcp.ts'

import { dataOf, rpc } from '../../core/rpc/index.ts'
import { captureTelemetry } from '../../core/telemetry/index.ts'
import { toast, toastFailure } from '../../core/toast/index.ts'
import type { McpDialogMode } from './server-form.ts'

const serversQuery = queryOptions({
  queryKey: ['mcp', 'all'],
  queryFn: async () => dataOf(await rpc.mcp.loadAll()),
})
const providersQuery = queryOptions({
  queryKey: ['mcp', 'providers'],
  queryFn: async () => dataOf(await rpc.mcp.getProviders()),
})

/**
 * `edit` has no source, so that changing a server is not counted as adding one.
 */
const SOURCES = { 'add-catalog': 'catalog', 'add-custom': 'custom', edit: undefined } as const

/** The agents that can have MCP servers. */
export const useMcpProviders = () => useQuery(providersQuery).data ?? []

/** The person's MCP servers, and those that are offered. */
export function useMcps() {
  const cache = useQueryClient()
  const { data, error: failure, isPending, refetch } = useQuery(serversQuery)
  const reload = () => cache.invalidateQueries(serversQuery)

  const refresh = useMutation({
    mutationFn: async () => dataOf(await rpc.mcp.refreshProviders()),
    onSuccess: providers => {
      // The answer already holds the new providers, so only the server list has to be fetched
      // again.
      cache.setQueryData(providersQuery.queryKey, providers)
      void reload()
    },
    onError: () =>
      toast({
        title: 'Failed to refresh MCP data',
        variant: 'destructive',
        action: { label: 'Try again', onClick: () => refresh.mutate() },
      }),
  })

  /** Shows why it fails, and then throws, so that the dialog stays open. */
  const saveServer = async (server: McpServer, mode: McpDialogMode) => {
    try {
      dataOf(await rpc.mcp.saveServer(server, mode.type === 'edit' ? mode.server : undefined))
    } catch (error) {
      toastFailure('Failed to save server', error)
      throw error
    }
    const source = SOURCES[mode.type]
    if (source) captureTelemetry('mcp_server_added', { source })
    void reload()
  }
  const removeServer = async (server: McpServer) => {
    try {
      dataOf(await rpc.mcp.removeServer(server))
    } catch (error) {
      toastFailure('Failed to remove server', error)
      // Unlike a failed save, this is not thrown again: the promise resolves either way, so a
      // caller cannot tell from it whether the server is gone.
      return
    }
    captureTelemetry('mcp_server_removed')
    void reload()
  }
  return {
    installed: data?.installed ?? [],
    catalog: data?.catalog ?? [],
    isLoading: isPending,
    /** Set only if there is nothing to show. */
    failure: data ? undefined : failure,
    retry: () => void refetch(),
    isRefreshing: refresh.isPending,
    refresh: () => refresh.mutate(),
    saveServer,
    removeServer,
  }
}
