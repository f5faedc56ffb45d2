import type { McpAgentId, McpServer, McpServers } from '#shared/mcp.ts'

import { log } from '../../core/log/index.ts'
import { createTurns } from '../../core/turns/index.ts'
import { listAgentServers, putAgentServer, removeAgentServer } from './agent-servers.ts'
import { loadCatalog } from './catalog.ts'
import { isSameAddress, MCP_AGENTS, type ServerFields } from './entries.ts'
import { listProjectServers, removeProjectServer, saveProjectServer } from './project-servers.ts'

/** Manages the MCP servers of the person. They are in the agents' own settings, or belong to some projects. */
export class McpService {
  readonly #turns = createTurns()

  /** Waits for running changes, so that the list contains them. */
  loadAll(): Promise<McpServers> {
    return this.#inTurn(async () => {
      const installed = [...mergeCopies(await listCopies()), ...listProjectServers()]
      return { installed: installed.map(withoutProtocol), catalog: loadCatalog() }
    })
  }

  /**
   * Saves a server for some projects or agents. `shown` is the server that the person has changed, as it was listed. What
   * agents have beyond that stays, and so do other servers of that name. Without it, the server is new and replaces
   * those of its name among the projects' servers or the agents' ones.
   */
  async saveServer(server: McpServer, shown?: McpServer): Promise<void> {
    assertUsable(server)
    await this.#inTurn(async () => {
      const { name, projectIds = [], providers } = server
      const fields = { ...server, isSse: await findProtocol(server) }
      const changed = shown && !isOfProjects(shown) ? shown.providers : []
      if (projectIds.length > 0) {
        saveProjectServer({ ...fields, projectIds })
        failIfAny(await forEachAgent(changed, agent => removeAgentServer(agent, name)))
        return
      }
      const chosen = MCP_AGENTS.filter(agent => providers.includes(agent))
      const users: McpAgentId[] = []
      const failed = await forEachAgent(chosen, async agent => {
        const isUsable = await putAgentServer(agent, name, fields, changed.includes(agent) ? shown : undefined)
        if (isUsable) users.push(agent)
      })
      // The other copies stay until at least one agent has the new one, so that the server is never lost.
      if (chosen.length > 0 && users.length === 0) {
        failIfAny(failed)
        throw new Error('None of the chosen agents can use this server')
      }
      const others = (shown ? changed : MCP_AGENTS).filter(agent => !chosen.includes(agent))
      failIfAny([...failed, ...(await forEachAgent(others, agent => removeAgentServer(agent, name)))])
      if (shown && isOfProjects(shown)) removeProjectServer(name)
    })
  }

  /** Removes a server, as it was listed, from its projects or agents. */
  removeServer(server: McpServer): Promise<void> {
    return this.#inTurn(async () => {
      if (isOfProjects(server)) removeProjectServer(server.name)
      else failIfAny(await forEachAgent(server.providers, agent => removeAgentServer(agent, server.name)))
    })
  }

  #inTurn<T>(work: () => Promise<T>): Promise<T> {
    return this.#turns('', work)
  }
}

/** Also true if all projects that had it were deleted. */
function isOfProjects({ projectIds }: McpServer): boolean {
  return projectIds !== undefined
}

function withoutProtocol(server: McpServer & ServerFields): McpServer {
  const { isSse: _, ...known } = server
  return known
}

function assertUsable({ name, transport, url, command }: McpServer): void {
  if (!/^[\w.-]+$/.test(name) || name === '__proto__') throw new Error(`Invalid server name: "${name}"`)
  // Some agents do not start with such an entry in their settings.
  if (transport === 'http' && !url) throw new Error(`The server "${name}" needs an address`)
  if (transport === 'stdio' && !command) throw new Error(`The server "${name}" needs a command`)
}

/** Returns the agents for which the work failed. */
async function forEachAgent(agents: McpAgentId[], work: (agent: McpAgentId) => Promise<void>): Promise<McpAgentId[]> {
  const failed: McpAgentId[] = []
  for (const agent of agents) {
    await work(agent).catch((error: unknown) => {
      log.error(`Failed to write MCP config for ${agent}:`, error)
      failed.push(agent)
    })
  }
  return failed
}

function failIfAny(failed: McpAgentId[]): void {
  const names = MCP_AGENTS.filter(agent => failed.includes(agent))
  if (names.length > 0) throw new Error(`Failed to write config for: ${names.join(', ')}`)
}

interface AgentCopy extends ServerFields {
  name: string
  agent: McpAgentId
}

async function listCopies(): Promise<AgentCopy[]> {
  const copies: AgentCopy[] = []
  for (const agent of MCP_AGENTS) {
    for (const [name, server] of await listAgentServers(agent)) copies.push({ ...server, name, agent })
  }
  return copies
}

/** Lists each name once. If the agents' copies differ, the one with the most fields is shown. */
function mergeCopies(copies: AgentCopy[]): (McpServer & ServerFields)[] {
  return [...Map.groupBy(copies, copy => copy.name).values()].map(same => {
    const [{ agent: _, ...richest }] = same.toSorted((a, b) => countFields(b) - countFields(a)) as [AgentCopy]
    return { ...richest, providers: same.map(copy => copy.agent) }
  })
}

function countFields({ command, args, url, headers, env }: ServerFields): number {
  return [command, args?.length, url, headers, env].filter(Boolean).length
}

/** Whether the server speaks SSE, as far as a copy of it says. The person only tells its address. */
async function findProtocol(server: McpServer): Promise<boolean | undefined> {
  if (server.transport === 'stdio') return undefined
  const copies = [...(await listCopies()), ...listProjectServers()]
  return copies.find(copy => copy.name === server.name && copy.isSse !== undefined && isSameAddress(copy, server))
    ?.isSse
}

export const mcpService = new McpService()
