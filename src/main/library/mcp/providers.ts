/*
 * Tells for each agent that takes MCP servers whether it is installed locally and whether it
 * supports HTTP, which only `codex` does not.
 */
import { AGENTS } from '#shared/agent-catalog/index.ts'
import type { McpProviderInfo } from '#shared/mcp.ts'

import { localDependencyManager } from '../../agents/dependencies/index.ts'
import { MCP_AGENTS } from './entries.ts'

export function listProviders(): McpProviderInfo[] {
  return MCP_AGENTS.map(id => ({
    id,
    name: AGENTS[id].name,
    installed: localDependencyManager.get(id)?.status === 'available',
    supportsHttp: id !== 'codex',
  }))
}
