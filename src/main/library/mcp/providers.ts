import { AGENTS } from '#shared/agent-catalog/index.ts'
import type { McpAgentId, McpProviderInfo } from '#shared/mcp.ts'

import { localDependencyManager } from '../../agents/dependencies/index.ts'

/** In the order in which lists show them. */
const MCP_AGENTS: McpAgentId[] = ['claude', 'cursor', 'codex', 'amp', 'gemini', 'qwen', 'opencode', 'copilot', 'droid']

export function listProviders(): McpProviderInfo[] {
  return MCP_AGENTS.map(id => ({
    id,
    name: AGENTS[id].name,
    installed: localDependencyManager.get(id)?.status === 'available',
    supportsHttp: id !== 'codex',
  }))
}
