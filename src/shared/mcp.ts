import type { AgentsWith } from './agent-catalog/catalog.ts'

/** The agents whose MCP servers Tolvan manages. */
export type McpAgentId = AgentsWith<'mcp'>

/** A program or a web address that gives tools to agents. */
export interface McpServer {
  name: string
  transport: 'http' | 'stdio'
  /** Only for "stdio", like `args`. */
  command?: string
  args?: string[]
  /** Only for "http", like `headers`. */
  url?: string
  headers?: Record<string, string>
  env?: Record<string, string>
  /** The agents that have the server in their own settings. */
  providers: McpAgentId[]
  /** If it contains any project, only the tasks of these projects get the server, and no agent's own settings. */
  projectIds?: string[]
}

/** A server as Claude Code and most other agents write it. */
export interface McpRawEntry {
  /** Missing for a program. */
  type?: string
  url?: string
  headers?: Record<string, string>
  command?: string
  args?: string[]
  env?: Record<string, string>
}

/** A well-known server that is offered to the person. */
export interface McpCatalogEntry {
  /** Also the name of a server that is made from the entry. */
  key: string
  name: string
  description: string
  /** Missing if no page of the vendor is known. */
  docsUrl?: string
  /** Values that the person has to replace begin with "YOUR_". */
  defaultConfig: McpRawEntry
  /** The headers and variables with the person's own keys. */
  credentialKeys: { key: string; required: boolean }[]
}

export interface McpServers {
  /** A name occurs twice if it stands in agents' settings and among the projects' servers. */
  installed: McpServer[]
  catalog: McpCatalogEntry[]
}

export interface McpProviderInfo {
  id: McpAgentId
  name: string
  /** Whether the agent's program was found on this machine. */
  installed: boolean
  supportsHttp: boolean
}
