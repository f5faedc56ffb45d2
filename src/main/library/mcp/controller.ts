import type { McpProviderInfo, McpServer, McpServers } from '#shared/mcp.ts'
import type { Result } from '#shared/result.ts'
import { createRPCController } from '#shared/rpc.ts'

import { localDependencyManager } from '../../agents/dependencies/index.ts'
import { answer } from '../../core/rpc/index.ts'
import { listProviders } from './providers.ts'

function notBuilt(..._request: unknown[]): never {
  throw new Error('This version cannot read or change the MCP servers of agents')
}

export const mcpController = createRPCController({
  loadAll: (): Promise<Result<McpServers, string>> => answer('Failed to load MCP servers:', notBuilt),
  saveServer: (server: McpServer): Promise<Result<void, string>> =>
    answer('Failed to save MCP server:', () => notBuilt(server)),
  removeServer: (name: string): Promise<Result<void, string>> =>
    answer('Failed to remove MCP server:', () => notBuilt(name)),
  getProviders: (): Promise<Result<McpProviderInfo[], string>> => answer('Failed to get MCP providers:', listProviders),
  /** Looks again which agents are installed. */
  refreshProviders: (): Promise<Result<McpProviderInfo[], string>> =>
    answer('Failed to refresh MCP providers:', async () => {
      await localDependencyManager.probeCategory('agent')
      return listProviders()
    }),
})
