import type { McpAgentId, McpRawEntry, McpServer } from '#shared/mcp.ts'

import { isJsonObject, isSameValue } from '../../agents/config-files/index.ts'
import type { Entry } from './servers-text.ts'

/** What a server is, without who has it. */
export interface ServerFields extends Pick<McpServer, 'transport' | 'command' | 'args' | 'url' | 'headers' | 'env'> {
  /** Whether an "http" server speaks the older protocol SSE. Undefined if the entry does not say. */
  isSse?: boolean
}

interface EntryShape {
  /** Converts an entry of the agent to the common shape. */
  toCommon?(entry: Entry): Entry
  /**
   * Returns the agent's entry for a server, or undefined if the agent cannot use the server. `old` is the server as it
   * stands there.
   */
  fromFields(server: ServerFields, old?: ServerFields): Entry | undefined
}

/** These agents find out themselves which answers a server can give only if it is told that both are welcome. */
const INJECTED_ACCEPT = 'application/json, text/event-stream'

const gemini: EntryShape = {
  toCommon: ({ httpUrl, ...entry }) => {
    if (httpUrl !== undefined) return withoutInjectedAccept({ ...entry, type: 'http', url: httpUrl })
    return 'url' in entry && !('type' in entry) ? { ...entry, type: 'sse' } : entry
  },
  fromFields(server) {
    const { url = '', headers, env, isSse } = server
    if (server.transport === 'stdio') return toCommonEntry(server)
    return isSse
      ? { url, ...present({ headers, env }) }
      : { httpUrl: url, headers: withAccept(headers), ...present({ env }) }
  },
}

/** How each agent writes its servers, in the order in which files are read and agents are listed. */
const SHAPES: Record<McpAgentId, EntryShape> = {
  claude: { fromFields: toCommonEntry },
  cursor: {
    fromFields: server =>
      server.transport === 'stdio'
        ? toCommonEntry(server)
        : { url: server.url, headers: server.headers ?? {}, ...present({ env: server.env }) },
  },
  codex: {
    toCommon: ({ http_headers: headers, ...entry }) => ({ ...entry, ...present({ headers }) }),
    fromFields(server, old) {
      if (server.transport === 'stdio') return toCommonEntry(server)
      // Only people add such servers to this agent, and it does not start if it finds variables there.
      return old?.transport === 'http' ? { url: server.url, ...present({ http_headers: server.headers }) } : undefined
    },
  },
  amp: { fromFields: toCommonEntry },
  gemini,
  qwen: gemini,
  opencode: {
    toCommon({ environment, ...entry }) {
      const [command, ...args] = Array.isArray(entry.command) ? (entry.command as unknown[]) : []
      // Earlier versions of Tolvan wrote the variables as `env`.
      if (entry.type === 'local') return { command, args, env: environment ?? entry.env }
      return withoutInjectedAccept({ ...entry, type: undefined })
    },
    fromFields: ({ transport, command, args = [], url, headers, env }) =>
      transport === 'stdio'
        ? { type: 'local', command: [command, ...args], enabled: true, ...present({ environment: env }) }
        : { type: 'remote', url, headers: withAccept(headers), enabled: true },
  },
  copilot: {
    fromFields: server => ({
      ...(server.transport === 'stdio' && { type: 'local' }),
      ...toCommonEntry(server),
      tools: ['*'],
    }),
  },
  droid: {
    fromFields(server) {
      if (server.isSse) return undefined
      return { type: server.transport, ...toCommonEntry(server) }
    },
  },
}

export const MCP_AGENTS = Object.keys(SHAPES) as McpAgentId[]

/** Keys that some agent uses for what the person edits here. All others are the agent's own, such as time limits. */
const FIELD_KEYS = new Set('type url httpUrl headers http_headers command args env environment'.split(' '))

/** Returns undefined for what is no server. */
export function readEntry(agent: McpAgentId, entry: unknown): ServerFields | undefined {
  if (!isJsonObject(entry)) return undefined
  return toFields(SHAPES[agent].toCommon?.(entry) ?? entry)
}

/**
 * The agent's entry for a server, or undefined if the agent cannot use it. Keeps the agent's own keys of `old`. If the
 * person has changed the server from `shown`, only these changes are made to `old`, which can differ from both.
 */
export function writeEntry(
  agent: McpAgentId,
  server: ServerFields,
  old: unknown,
  shown?: ServerFields,
): Entry | undefined {
  const before = readEntry(agent, old)
  const wanted = before && shown ? withChanges(before, shown, server) : server
  if (before && shown && isSameValue(present({ ...wanted }), present({ ...before, isSse: undefined }))) {
    return old as Entry
  }
  // What the agent has is true for it, whatever others say.
  const isSse = [before, server].find(known => known?.isSse !== undefined && isSameAddress(known, wanted))?.isSse
  const entry = SHAPES[agent].fromFields({ ...wanted, isSse }, before)
  // The agent's keys for programs mean nothing for addresses, and can keep it from starting.
  if (!entry || before?.transport !== wanted.transport) return entry
  const same = SHAPES[agent].fromFields(before, before)
  const isKept = (key: string) => !FIELD_KEYS.has(key) || (key in entry && isSameValue(same?.[key], entry[key]))
  return { ...entry, ...Object.fromEntries(Object.entries(old as Entry).filter(([key]) => isKept(key))) }
}

/** Makes the changes that lead from one server to another to a third one. */
function withChanges(own: ServerFields, from: ServerFields, to: ServerFields): ServerFields {
  const isChanged = (key: keyof ServerFields) => !isSameValue(present({ key: from[key] }), present({ key: to[key] }))
  const isMoved = (['transport', 'command', 'args', 'url'] as const).some(isChanged)
  // A new command means nothing for a server that the agent reaches at an address.
  if (isMoved && own.transport !== from.transport) return { ...to, env: withChangedTexts(own.env, from.env, to.env) }
  const choose = <K extends keyof ServerFields>(key: K) => (isChanged(key) ? to[key] : own[key])
  return {
    transport: choose('transport'),
    command: choose('command'),
    args: choose('args'),
    url: choose('url'),
    headers: withChangedTexts(own.headers, from.headers, to.headers),
    env: withChangedTexts(own.env, from.env, to.env),
  }
}

type Texts = Record<string, string>

/** Each variable and header by itself, since they hold keys that differ from agent to agent. */
function withChangedTexts(own: Texts = {}, from: Texts = {}, to: Texts = {}): Texts {
  const kept = Object.entries(own).filter(([key]) => !Object.hasOwn(from, key) || Object.hasOwn(to, key))
  const changed = Object.entries(to).filter(([key, value]) => !Object.hasOwn(from, key) || from[key] !== value)
  return Object.fromEntries([...kept, ...changed])
}

/** The entry as most agents write it, and as it stands in a project's `.mcp.json`. */
export function toCommonEntry({
  transport,
  command,
  args,
  url,
  headers,
  env,
  isSse,
}: ServerFields): Entry & McpRawEntry {
  if (transport === 'stdio') return present({ command, args, env })
  return { type: isSse ? 'sse' : 'http', ...present({ url, headers, env }) }
}

/** Only parameters and the host may differ. A server with both protocols has them at different paths. */
export function isSameAddress(a: ServerFields, b: ServerFields): boolean {
  const [pathA, pathB] = [a, b].map(({ url = '' }) => (URL.canParse(url) ? new URL(url).pathname : url))
  return pathA === pathB
}

function toFields({ type, command, args, url, headers, env }: Entry): ServerFields {
  const isHttp = type === 'http' || (url !== undefined && command === undefined)
  return {
    transport: isHttp ? 'http' : 'stdio',
    command: typeof command === 'string' ? command : undefined,
    args: Array.isArray(args) ? (args as unknown[]).filter(isPlain).map(String) : undefined,
    url: typeof url === 'string' ? url : undefined,
    headers: toTexts(headers),
    env: toTexts(env),
    isSse: type === 'http' || type === 'sse' ? type === 'sse' : undefined,
  }
}

function toTexts(value: unknown): Record<string, string> | undefined {
  if (!isJsonObject(value)) return undefined
  return Object.fromEntries(
    Object.entries(value).flatMap(([key, item]) => (isPlain(item) ? [[key, String(item)]] : [])),
  )
}

function isPlain(value: unknown): value is string | number | bigint | boolean {
  return ['string', 'number', 'bigint', 'boolean'].includes(typeof value)
}

/** The fields that contain anything. */
function present<T extends Record<string, unknown>>(fields: T): { [K in keyof T]?: NonNullable<T[K]> } {
  const isPresent = (value: unknown) =>
    typeof value === 'object' ? Object.keys(value ?? {}).length > 0 : value !== undefined && value !== ''
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => isPresent(value))) as never
}

function withAccept(headers: Record<string, string> = {}): Record<string, string> {
  return Object.hasOwn(headers, 'Accept') ? headers : { ...headers, Accept: INJECTED_ACCEPT }
}

function withoutInjectedAccept(entry: Entry): Entry {
  const { headers, ...others } = entry
  if (!isJsonObject(headers) || headers.Accept !== INJECTED_ACCEPT) return entry
  const { Accept: _, ...own } = headers
  return { ...others, ...present({ headers: own }) }
}
