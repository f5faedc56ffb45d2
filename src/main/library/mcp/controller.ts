/*
 * Connects RPC calls to the MCP service and the list of agents. The work is passed to `answer` as
 * a function, so that an error thrown in it becomes a failed `Result` with its message, and the
 * service can simply throw.
 */
import type { McpProviderInfo, McpServer, McpServers } from '#shared/mcp.ts'
import type { Result } from '#shared/result.ts'
import { createRPCController } from '#shared/rpc.ts'

import { localDependencyManager } from '../../agents/dependencies/index.ts'
import { answer } from '../../core/rpc/index.ts'
import { mcpService } from './mcp-service.ts'
import { listProviders } from './providers.ts'

export const mcpController = createRPCController({
  loadAll: (): Promise<Result<McpServers, string>> => answer('Failed to load MCP servers:', () => mcpService.loadAll()),
  /** `shown` is the server that was changed, as it was listed. Missing for a new one. */
  saveServer: (server: McpServer, shown?: McpServer): Promise<Result<void, string>> =>
    answer('Failed to save MCP server:', () => mcpService.saveServer(server, shown)),
  removeServer: (server: McpServer): Promise<Result<void, string>> =>
    answer('Failed to remove MCP server:', () => mcpService.removeServer(server)),
  getProviders: (): Promise<Result<McpProviderInfo[], string>> => answer('Failed to get MCP providers:', listProviders),
  /** Looks again which agents are installed. */
  refreshProviders: (): Promise<Result<McpProviderInfo[], string>> =>
    answer('Failed to refresh MCP providers:', async () => {
      // Has to be awaited before the list is made, or the answer could still show the agents as
      // they were known before the probe.
      await localDependencyManager.probeCategory('agent')
      return listProviders()
    }),
})
