import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'

import { AGENTS } from '#shared/agent-catalog/index.ts'
import type { McpAgentId } from '#shared/mcp.ts'

import { log } from '../../core/log/index.ts'
import { readEntry, type ServerFields, writeEntry } from './entries.ts'
import { changeServersFile, readServersFile, type ServersFile, UnreadableFileError } from './servers-file.ts'

/** Where earlier versions of Tolvan put the servers of agents that look for them elsewhere. */
const FORMER_FILES: { [Id in McpAgentId]?: { file: string; key: string } } = {
  amp: { file: '.config/amp/settings.json', key: 'mcpServers' },
  droid: { file: '.droid/settings.json', key: 'mcpServers' },
}

interface AgentFiles {
  /** The agent reads all of them. Only the first one need exist. */
  current: ServersFile[]
  former: ServersFile[]
}

function filesOf(agent: McpAgentId): AgentFiles {
  const { files, key } = AGENTS[agent].mcp
  const toFile = (file: string, servers: string): ServersFile => ({
    path: join(homedir(), file),
    key: servers,
    isToml: file.endsWith('.toml'),
  })
  const all = files.map(file => toFile(file, key))
  const existing = all.filter(({ path }) => existsSync(path))
  const former = FORMER_FILES[agent]
  return {
    current: existing.length > 0 ? existing : all.slice(0, 1),
    former: former ? [toFile(former.file, former.key)] : [],
  }
}

/** Returns an agent's servers by name. Passes over files and entries that cannot be read. */
export async function listAgentServers(agent: McpAgentId): Promise<Map<string, ServerFields>> {
  const found = new Map<string, ServerFields>()
  const { current, former } = filesOf(agent)
  for (const file of [...current, ...former]) {
    for (const [name, entry] of await readOrWarn(agent, file)) {
      const server = readEntry(agent, entry)
      if (server && !found.has(name)) found.set(name, server)
    }
  }
  return found
}

/**
 * Writes a server into an agent's settings, or only what differs from the one that was shown to the person. Returns
 * false, and changes nothing, if the agent cannot use it.
 */
export async function putAgentServer(
  agent: McpAgentId,
  name: string,
  server: ServerFields,
  shown?: ServerFields,
): Promise<boolean> {
  const { current, former } = filesOf(agent)
  const holders: ServersFile[] = []
  for (const file of current) if ((await readServersFile(file)).has(name)) holders.push(file)
  let earlier: unknown
  for (const file of former) {
    const entry = (await readOrWarn(agent, file)).get(name)
    const fields = readEntry(agent, entry)
    earlier = fields && writeEntry(agent, fields, entry)
  }

  const [target = current[0]!, ...others] = holders
  let isUsable = true
  await changeServersFile(target, servers => {
    const entry = writeEntry(agent, server, servers.get(name) ?? earlier, shown)
    isUsable = entry !== undefined
    return new Map(entry && [[name, entry]])
  })
  if (isUsable) await removeFrom(agent, name, [...others, ...former])
  return isUsable
}

/** Removes a server from an agent's settings. Passes over files that cannot be read. */
export async function removeAgentServer(agent: McpAgentId, name: string): Promise<void> {
  const { current, former } = filesOf(agent)
  await removeFrom(agent, name, [...current, ...former])
}

async function removeFrom(agent: McpAgentId, name: string, files: ServersFile[]): Promise<void> {
  for (const file of files) {
    try {
      await changeServersFile(file, () => new Map([[name, undefined]]))
    } catch (error) {
      if (!(error instanceof UnreadableFileError)) throw error
      warn(agent, error)
    }
  }
}

async function readOrWarn(agent: McpAgentId, file: ServersFile): Promise<Map<string, unknown>> {
  return readServersFile(file).catch((error: unknown) => {
    warn(agent, error)
    return new Map()
  })
}

function warn(agent: McpAgentId, error: unknown): void {
  log.warn(`Failed to read MCP config for ${agent}:`, error)
}
