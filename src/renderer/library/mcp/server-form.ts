import type { McpAgentId, McpRawEntry, McpServer } from '#shared/mcp.ts'

import type { ModalProps } from '../../core/modals/index.ts'

export type McpDialogMode = ModalProps<'mcpServerModal'>['mode']

/** A header or an environment variable. */
export interface KeyValueRow {
  /** Tells the rows apart while their keys are being edited. */
  id: string
  key: string
  value: string
  /** The server has it without a value, which then has a meaning. */
  mayBeEmpty?: boolean
}

export interface ServerForm {
  name: string
  transport: McpServer['transport']
  command: string
  /** One argument per line. */
  args: string
  url: string
  env: KeyValueRow[]
  headers: KeyValueRow[]
  agentIds: McpAgentId[]
  projectIds: string[]
}

export function transportOf({ type, url, command }: McpRawEntry): McpServer['transport'] {
  return type === 'http' || (url !== undefined && command === undefined) ? 'http' : 'stdio'
}

const makeRow = (key = '', value = ''): KeyValueRow => ({ id: crypto.randomUUID(), key, value })
export const addRow = (rows: KeyValueRow[]) => [...rows, makeRow()]

const toRows = (record: Record<string, string> = {}) =>
  Object.entries(record).map(([key, value]) => ({ ...makeRow(key, value), mayBeEmpty: value === '' }))

/** The person has to replace the values that begin with "YOUR_". */
const toEmptyRows = (record: Record<string, string> = {}) =>
  Object.entries(record).map(([key, value]) => makeRow(key, value.startsWith('YOUR_') ? '' : value))

export function getInitialState(mode: McpDialogMode): ServerForm {
  const { command = '', args = [], url = '', env, headers } = configOf(mode)
  const start = { command, args: args.join('\n'), url }
  if (mode.type === 'edit') {
    const { name, transport, providers, projectIds = [] } = mode.server
    return { ...start, name, transport, env: toRows(env), headers: toRows(headers), agentIds: providers, projectIds }
  }
  const isCustom = mode.type === 'add-custom'
  return {
    ...start,
    name: isCustom ? '' : mode.entry.key,
    transport: isCustom ? 'http' : transportOf(mode.entry.defaultConfig),
    env: toEmptyRows(env),
    headers: toEmptyRows(headers),
    agentIds: [],
    projectIds: [],
  }
}

function configOf(mode: McpDialogMode): McpRawEntry {
  if (mode.type === 'edit') return mode.server
  return mode.type === 'add-catalog' ? mode.entry.defaultConfig : {}
}

/** Whether enough is filled in to save the server. */
export function isComplete({ name, transport, url, command, agentIds, projectIds }: ServerForm): boolean {
  const address = transport === 'http' ? url : command
  return name.trim() !== '' && address.trim() !== '' && agentIds.length + projectIds.length > 0
}

function toRecord(rows: KeyValueRow[]): Record<string, string> | undefined {
  const filled = rows.filter(({ key, value, mayBeEmpty }) => key && (value || mayBeEmpty))
  return filled.length > 0 ? Object.fromEntries(filled.map(({ key, value }) => [key, value])) : undefined
}

export function toServer(form: ServerForm): McpServer {
  const { name, transport, command, url, env, headers, agentIds, projectIds } = form
  const args = form.args.split('\n').filter(line => line !== '')
  return {
    name,
    transport,
    ...(transport === 'http'
      ? { url, headers: toRecord(headers) }
      : { command, args: form.args.trim() ? args : undefined }),
    env: toRecord(env),
    providers: agentIds,
    projectIds: projectIds.length > 0 ? projectIds : undefined,
  }
}
