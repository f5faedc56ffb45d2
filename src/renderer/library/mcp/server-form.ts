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

export const addRow = (rows: KeyValueRow[]): KeyValueRow[] => [...rows, { id: crypto.randomUUID(), key: '', value: '' }]

const toRows = (record: Record<string, string> = {}): KeyValueRow[] =>
  Object.entries(record).map(([key, value]) => ({ id: key, key, value, mayBeEmpty: value === '' }))

/** The person has to replace the values that begin with "YOUR_". */
const toEmptyRows = (record: Record<string, string> = {}): KeyValueRow[] =>
  Object.entries(record).map(([key, value]) => ({ id: key, key, value: value.startsWith('YOUR_') ? '' : value }))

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

/** Whether the server is for some projects, and not in the settings of agents. Also true if these were deleted. */
export const isOfProjects = ({ projectIds }: McpServer) => projectIds !== undefined

/** A name can stand for two servers. */
export const keyOf = (server: McpServer) => `${isOfProjects(server) ? 'project' : 'agent'} ${server.name}`

/** Whether nobody would have the server. */
export const isForNobody = ({ agentIds, projectIds }: ServerForm) => agentIds.length + projectIds.length === 0

/** Whether what has to be typed is there. */
export function isComplete({ name, transport, url, command }: ServerForm): boolean {
  const address = transport === 'http' ? url : command
  return name.trim() !== '' && address.trim() !== ''
}

/** Whether saving would replace another server than the one that is edited. */
export function replacesOther(form: ServerForm, mode: McpDialogMode, installed: McpServer[]): boolean {
  const edited = mode.type === 'edit' ? mode.server : undefined
  const isForProjects = form.projectIds.length > 0
  const other = installed.find(server => server.name === form.name && isOfProjects(server) === isForProjects)
  if (!other || (edited && keyOf(edited) === keyOf(other))) return false
  return isForProjects || !edited || form.agentIds.some(id => other.providers.includes(id))
}

/** Each line is an argument. Those that were there before stay whole, as they can be empty or have several lines. */
function toArguments(text: string, before: string[] = []): string[] {
  const lines = text.split('\n')
  const known = before.map(arg => arg.split('\n'))
  const first = countKnown(lines, known)
  const rest = lines.slice(known.slice(0, first).flat().length)
  const others = known.slice(first).toReversed()
  const last = countKnown(
    rest.toReversed(),
    others.map(arg => arg.toReversed()),
  )
  const typed = rest.slice(0, rest.length - others.slice(0, last).flat().length)
  return [
    ...before.slice(0, first),
    ...(typed.some(line => line.trim()) ? typed.filter(line => line !== '') : []),
    ...before.slice(before.length - last),
  ]
}

/** Returns with how many of the arguments the lines begin. */
function countKnown(lines: string[], known: string[][]): number {
  let start = 0
  const end = known.findIndex(arg => {
    const isThere = arg.every((line, index) => lines[start + index] === line)
    start += arg.length
    return !isThere
  })
  return end === -1 ? known.length : end
}

function toRecord(rows: KeyValueRow[]): Record<string, string> | undefined {
  const filled = rows.filter(({ key, value, mayBeEmpty }) => key && (value || mayBeEmpty))
  return filled.length > 0 ? Object.fromEntries(filled.map(({ key, value }) => [key, value])) : undefined
}

export function toServer(form: ServerForm, mode: McpDialogMode): McpServer {
  const { name, transport, command, url, env, headers, agentIds, projectIds } = form
  const args = toArguments(form.args, configOf(mode).args)
  return {
    name,
    transport,
    ...(transport === 'http'
      ? { url, headers: toRecord(headers) }
      : { command, args: args.length > 0 ? args : undefined }),
    env: toRecord(env),
    providers: agentIds,
    projectIds: projectIds.length > 0 ? projectIds : undefined,
  }
}
