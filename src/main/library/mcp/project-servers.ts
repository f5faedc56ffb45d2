/*
 * Keeps MCP servers stored by name, each with the ids of the projects whose tasks get it. Entries
 * are checked against a schema when they are read, not when they are saved, so a malformed one is
 * simply absent from the list.
 */
import { z } from 'zod'

import type { McpServer } from '#shared/mcp.ts'

import { StoredEntries, withoutDeletedProjects } from '../stored-values/index.ts'
import { MCP_AGENTS, type ServerFields } from './entries.ts'

/** A server that only the tasks of some projects get. */
export interface ProjectServer extends McpServer, ServerFields {
  projectIds: string[]
}

const texts = z.record(z.string(), z.string())
/**
 * An unknown agent in `providers` empties that list and keeps the server, while a mismatch in
 * another field drops the whole server.
 */
const projectServerSchema = z.object({
  transport: z.enum(['http', 'stdio']),
  command: z.string().optional(),
  args: z.string().array().optional(),
  url: z.string().optional(),
  headers: texts.optional(),
  env: texts.optional(),
  isSse: z.boolean().optional(),
  providers: z.enum(MCP_AGENTS).array().catch([]),
  projectIds: z.string().array(),
})

/** By name. */
const stored = new StoredEntries('mcp_project_servers')

/** Skips invalid servers, so that they do not hide the others. */
export function listProjectServers(): ProjectServer[] {
  return Object.entries(stored.get()).flatMap(([name, value]) => {
    const { data } = projectServerSchema.safeParse(value)
    // The name comes from the key, since the schema strips it from the value.
    return data ? withoutDeletedProjects({ name, ...data }, { providers: [] }) : []
  })
}

/**
 * Saving under a new name leaves the entry of the old name in place.
 */
export function saveProjectServer(server: ProjectServer): void {
  stored.set(server.name, server)
}

export function removeProjectServer(name: string): void {
  stored.delete(name)
}
