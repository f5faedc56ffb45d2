/*
 * Tests the MCP controller from end to end. A test puts settings files into a temporary home,
 * saves, changes or removes servers through `mcp`, and then compares the files with what agents
 * expect and the list from `loadAll` with what a person should see. Home and database are new for
 * each test, so nothing carries over. Failures come back as values and are logged too, so tests
 * that provoke them announce the log lines beforehand.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'

import { parse } from 'smol-toml'
import { beforeEach, describe, expect, test, vi } from 'vitest'

import type { McpServer } from '#shared/mcp.ts'

import { allowLogged, expectLogged } from '../../../../tests/support/logs.ts'
import { all, db, run } from '../../core/db/index.ts'
import { freshDatabase } from '../../core/db/testing.ts'
import { mcpController as mcp } from './index.ts'

let home: string

beforeEach(() => {
  const closeDatabase = freshDatabase()
  // Tests that give a server to project "p" need this row, because ids of deleted projects are not
  // listed.
  run(db.insertInto('projects').values({ id: 'p', name: 'p', path: '/p' }))
  home = mkdtempSync(join(tmpdir(), 'tolvan-mcp-'))
  // The agents' files are looked up below HOME. Without this, the tests would change the real
  // settings of whoever runs them.
  vi.stubEnv('HOME', home)
  // Vitest runs the returned function after the test.
  return () => {
    vi.unstubAllEnvs()
    rmSync(home, { recursive: true })
    closeDatabase()
  }
})

const read = (file: string) => readFileSync(join(home, file), 'utf8')
const json = (file: string) => JSON.parse(read(file))
/**
 * Texts are written as they are, so that a test can choose comments, spacing and broken syntax.
 * Anything else becomes compact JSON.
 */
function put(file: string, content: unknown) {
  mkdirSync(dirname(join(home, file)), { recursive: true })
  writeFileSync(join(home, file), typeof content === 'string' ? content : JSON.stringify(content))
}
/**
 * A change to `undefined` also overrides the default, which is how a test gets a server without an
 * address.
 */
const http = (changes: Partial<McpServer> = {}): McpServer => ({
  name: 'docs',
  transport: 'http',
  url: 'https://docs.test/mcp',
  providers: [],
  ...changes,
})
const program = (changes: Partial<McpServer> = {}): McpServer => ({
  name: 'tools',
  transport: 'stdio',
  command: 'npx',
  args: ['-y', 'tools'],
  env: { KEY: 'secret' },
  providers: [],
  ...changes,
})
/**
 * Throws on failure, so that a failed load cannot pass for an empty list.
 */
async function installed() {
  const answer = await mcp.loadAll()
  if (!answer.success) throw new Error(answer.error)
  return answer.data.installed
}
const saved = { success: true, data: undefined }
/**
 * In the order in which the service lists agents, since the comparisons of `providers` depend on
 * it.
 */
const EVERYBODY: McpServer['providers'] = [
  'claude',
  'cursor',
  'codex',
  'amp',
  'gemini',
  'qwen',
  'opencode',
  'copilot',
  'droid',
]
/**
 * The header that is added for Gemini, Qwen and OpenCode when a server is written, and hidden
 * again when it is read with exactly this value.
 */
const Accept = 'application/json, text/event-stream'

test('a server joins what is in the files of the chosen agents', async () => {
  // The keys around `mcpServers` are out of alphabetical order, and the result is compared as
  // text, so a reordering would show.
  put('.claude.json', '{"z":1,"mcpServers":{},"a":2}')
  expect(await mcp.saveServer(http({ providers: ['claude', 'gemini', 'codex'] }))).toEqual(saved)
  const entry = { type: 'http', url: 'https://docs.test/mcp' }
  expect(read('.claude.json')).toBe(JSON.stringify({ z: 1, mcpServers: { docs: entry }, a: 2 }))
  expect(json('.gemini/settings.json')).toEqual({ mcpServers: { docs: { httpUrl: entry.url, headers: { Accept } } } })
  // Codex gets an address only if it already has an entry with one. It is skipped without an error
  // because other chosen agents can use the server, and not even its folder is made.
  expect(existsSync(join(home, '.codex'))).toBe(false)
  expect(await installed()).toEqual([http({ providers: ['claude', 'gemini'] })])
})

test('each agent gets its servers where and how it looks for them', async () => {
  const url = 'https://docs.test/mcp'
  const headers = { 'X-Key': 'k' }
  const env = { KEY: 'secret' }
  const common = { command: 'npx', args: ['-y', 'tools'], env }
  await mcp.saveServer(http({ headers, providers: EVERYBODY }))
  await mcp.saveServer(program({ providers: EVERYBODY }))
  expect(json('.claude.json')).toEqual({ mcpServers: { docs: { type: 'http', url, headers }, tools: common } })
  expect(json('.cursor/mcp.json')).toEqual({ mcpServers: { docs: { url, headers }, tools: common } })
  expect(parse(read('.codex/config.toml'))).toEqual({ mcp_servers: { tools: common } })
  expect(json('.config/amp/settings.json')).toEqual({
    'amp.mcpServers': { docs: { type: 'http', url, headers }, tools: common },
  })
  for (const file of ['.gemini/settings.json', '.qwen/settings.json']) {
    expect(json(file)).toEqual({
      mcpServers: { docs: { httpUrl: url, headers: { ...headers, Accept } }, tools: common },
    })
  }
  expect(json('.config/opencode/opencode.json')).toEqual({
    mcp: {
      docs: { type: 'remote', url, headers: { ...headers, Accept }, enabled: true },
      tools: { type: 'local', command: ['npx', '-y', 'tools'], environment: env, enabled: true },
    },
  })
  expect(json('.copilot/mcp-config.json')).toEqual({
    mcpServers: {
      docs: { type: 'http', url, headers, tools: ['*'] },
      tools: { type: 'local', ...common, tools: ['*'] },
    },
  })
  expect(json('.factory/mcp.json')).toEqual({
    mcpServers: { docs: { type: 'http', url, headers }, tools: { type: 'stdio', ...common } },
  })

  // Codex was chosen for both servers but takes only the program, so it is missing among the
  // providers of "docs".
  const others = EVERYBODY.filter(agent => agent !== 'codex')
  expect(await installed()).toEqual([http({ headers, providers: others }), program({ providers: EVERYBODY })])
  // Each agent's own copy is read back as it was saved.
  for (const agent of EVERYBODY) {
    // Saved without `shown`, the server replaces all copies of its name. So exactly one agent has
    // it in each round, and no other agent's copy can hide a mistake in reading this one.
    await mcp.saveServer(program({ providers: [agent] }))
    expect(await installed()).toContainEqual(program({ providers: [agent] }))
  }
  for (const server of await installed()) expect(await mcp.removeServer(server)).toEqual(saved)
  expect(await installed()).toEqual([])
  // The section stays behind empty.
  expect(json('.cursor/mcp.json')).toEqual({ mcpServers: {} })
})

describe("the person's own settings", () => {
  test('stay, with their comments and numbers', async () => {
    // The integer is too large for a JavaScript number and `1.0` would come back as `1`, so
    // parsing the file and writing it anew would change both.
    put('.gemini/settings.json', '{\n  // mine\n  "big": 12345678901234567890,\n  "f": 1.0,\n}\n')
    // 9007199254740993 is 2^53 + 1, the first whole number that a JavaScript number cannot hold.
    // The quoted key contains a dot that must not be taken for a separator.
    put('.codex/config.toml', 'f = 1.0\nbig = 9007199254740993\nday = 1979-05-27\n[x."a.b"]\ny = [1, 2.5]\n')
    // Integers are read as BigInt, since the big one has no exact plain number to compare.
    const before = parse(read('.codex/config.toml'), { integersAsBigInt: true })
    await mcp.saveServer(program({ providers: ['codex', 'gemini'] }))
    expect(read('.gemini/settings.json')).toMatch(
      /^\{\n {2}\/\/ mine\n {2}"big": 12345678901234567890,\n {2}"f": 1\.0,/,
    )
    const { mcp_servers: servers, ...after } = parse(read('.codex/config.toml'), { integersAsBigInt: true })
    expect(servers).toHaveProperty('tools')
    expect(after).toEqual(before)
    // The comparison of parsed values cannot tell `1.0` from `1`, so the text is checked too.
    expect(read('.codex/config.toml')).toContain('f = 1.0\n')
  })

  // The rows differ in what an edit could disturb: odd spacing, tabs, a trailing comma, comments
  // beside and after values, an empty section, and no line break at the end. The Gemini file has
  // no `mcpServers` at first, so that key has to disappear again as well.
  test.each([
    ['claude', '.claude.json', '{\n    "starts": 1.0,   "mcpServers": {},\n    "projects": { "/a": {"x":[]} }\n}'],
    ['gemini', '.gemini/settings.json', '{\n\t// My theme\n\t"theme": "dark", // best\n}\n'],
    ['opencode', '.config/opencode/opencode.json', '{ "mcp": { "mine": {"type":"local"} /* slow */ } }'],
    [
      'codex',
      '.codex/config.toml',
      '# Mine\nmodel = "o" # best\n\n[mcp_servers]\n\n[tui]\n# dark\ntheme = "x"\n\n# end',
    ],
    ['codex', '.codex/config.toml', '# Mine\n[mcp_servers.mine] # slow\ncommand = "x"\nenv = { A = "1" }\n'],
  ] as const)('of %s in %s are byte for byte the same after a server came and went', async (agent, file, before) => {
    put(file, before)
    await mcp.saveServer(program({ providers: [agent] }))
    expect(await installed()).toContainEqual(program({ providers: [agent] }))
    // The second save replaces an entry and drops its arguments, so adding, changing and removing
    // all have to leave the surrounding text alone.
    await mcp.saveServer(program({ command: 'other', args: undefined, providers: [agent] }))
    await mcp.removeServer(program({ providers: [agent] }))
    expect(read(file)).toBe(before)
  })

  test('lose their comments where only a new text can hold the server', async () => {
    // TOML does not let a `[mcp_servers.tools]` header reopen a table that dotted keys have made,
    // so the server cannot just be added as a section. The values must survive, but the comment
    // does not.
    put('.codex/config.toml', '# Mine\nf = 1.0\nmcp_servers.tools.command = "old"\n')
    await mcp.saveServer(program({ providers: ['codex'] }))
    const { command, args, env } = program()
    expect(parse(read('.codex/config.toml'))).toEqual({ f: 1, mcp_servers: { tools: { command, args, env } } })
  })

  test('survive in a file that cannot be read, and its agent is named', async () => {
    // Three ways to be unusable: no valid JSON, a list where the servers should be, and a list as
    // the whole file.
    put('.cursor/mcp.json', '{broken')
    put('.qwen/settings.json', '{"mcpServers":["mine"]}')
    put('.factory/mcp.json', '[]')
    expectLogged(/Failed to write MCP config for cursor/, /Failed to write config for: cursor, qwen, droid/)
    allowLogged(/MCP config for (?:cursor|qwen|droid)/)
    const result = await mcp.saveServer(program({ providers: ['cursor', 'codex', 'qwen', 'droid', 'copilot'] }))
    // The names come in the service's own order of agents, not in the order chosen. Codex and
    // Copilot are written all the same, since a failure for one agent does not stop the others.
    expect(result).toEqual({ success: false, error: 'Failed to write config for: cursor, qwen, droid' })
    expect([read('.cursor/mcp.json'), read('.qwen/settings.json'), read('.factory/mcp.json')]).toEqual([
      '{broken',
      '{"mcpServers":["mine"]}',
      '[]',
    ])
    // Loading succeeds although three files are unusable, and shows what the others contain.
    expect(await installed()).toEqual([program({ providers: ['codex', 'copilot'] })])

    expectLogged(/Failed to read MCP config for cursor.*mcp\.json/)
    // Nothing can be found in the unreadable file, so the removal counts as done and the file
    // stays as it is.
    expect(await mcp.removeServer(program({ providers: ['cursor'] }))).toEqual(saved)
    expect(read('.cursor/mcp.json')).toBe('{broken')
  })

  test('in an entry stay when the server is changed, but not those for another kind of server', async () => {
    put('.gemini/settings.json', {
      mcpServers: { tools: { command: 'old', env: { OLD: '1' }, timeout: 5, trust: true } },
    })
    // This agent's file can also end in `.jsonc`. If that one exists it is used, and no `.json` is
    // made beside it. `enabled: false` has to win over the `true` that a new entry would get.
    put('.config/opencode/opencode.jsonc', { mcp: { tools: { type: 'local', command: ['old'], enabled: false } } })
    // `type` is one of the keys that describe the server itself. Codex entries are written without
    // it, so it goes, while the time limit is the agent's own and stays.
    put('.codex/config.toml', '[mcp_servers.tools]\ncommand = "old"\nstartup_timeout_sec = 20\ntype = "stdio"\n')
    await mcp.saveServer(program({ env: undefined, providers: ['gemini', 'opencode', 'codex'] }))
    const entry = { command: 'npx', args: ['-y', 'tools'] }
    expect(json('.gemini/settings.json').mcpServers.tools).toEqual({ ...entry, timeout: 5, trust: true })
    expect(parse(read('.codex/config.toml')).mcp_servers).toEqual({ tools: { ...entry, startup_timeout_sec: 20 } })
    expect(json('.config/opencode/opencode.jsonc').mcp.tools.enabled).toBe(false)
    expect(existsSync(join(home, '.config/opencode/opencode.json'))).toBe(false)

    // From a program to an address, the old entry is given up as a whole, so `timeout` and `trust`
    // go too.
    await mcp.saveServer(http({ name: 'tools', providers: ['gemini'] }))
    expect(Object.keys(json('.gemini/settings.json').mcpServers.tools)).toEqual(['httpUrl', 'headers'])
  })
})

test('one bad entry hides no other, and values are shown as texts', async () => {
  // "bad" and "none" are no objects and are skipped. In "odd", 8080 becomes "8080", the object
  // among the arguments is dropped, and the variable 1 becomes "1".
  put('.claude.json', {
    mcpServers: { bad: 'text', none: null, odd: { command: 'x', args: [8080, {}], env: { A: 1 } } },
  })
  // Every plain object inherits a `constructor`, so this name shows whether servers are looked up
  // among own keys only.
  put('.copilot/mcp-config.json', { mcpServers: { constructor: { type: 'local', command: 'y', tools: ['one'] } } })
  expect(await installed()).toEqual([
    expect.objectContaining({ name: 'odd', args: ['8080'], env: { A: '1' } }),
    expect.objectContaining({ name: 'constructor', command: 'y' }),
  ])
})

// Claude's copy has one field, the address. Those of Cursor and Copilot have two, address and
// headers. The sort keeps the order of equals, so Cursor's is shown, while `providers` names all
// three.
test('of different copies the one with the most fields is shown', async () => {
  const url = 'https://docs.test/mcp'
  put('.claude.json', { mcpServers: { docs: { type: 'http', url } } })
  put('.cursor/mcp.json', { mcpServers: { docs: { url, headers: { a: 'b' } }, other: { url: 'x' } } })
  put('.copilot/mcp-config.json', { mcpServers: { docs: { url, headers: { c: 'd' } } } })
  expect(await installed()).toEqual([
    http({ headers: { a: 'b' }, providers: ['claude', 'cursor', 'copilot'] }),
    expect.objectContaining({ name: 'other', transport: 'http' }),
  ])
})

test('a server that speaks SSE still does after a change, also for other agents', async () => {
  const url = 'https://old.test/sse'
  put('.claude.json', { mcpServers: { old: { type: 'sse', url } } })
  // Nothing here says SSE. The service finds that in Claude's stored copy, which has the same name
  // and the same path.
  const server = http({ name: 'old', url, headers: { a: 'b' }, providers: ['claude', 'gemini'] })
  await mcp.saveServer(server)
  const headers = { a: 'b' }
  expect(json('.claude.json').mcpServers.old).toEqual({ type: 'sse', url, headers })
  // For Gemini the key tells the protocol: `url` means SSE, `httpUrl` the newer one. No `Accept`
  // is added for SSE.
  expect(json('.gemini/settings.json').mcpServers.old).toEqual({ url, headers })
  expect(await installed()).toEqual([server])
  // A project's list is made from the stored server, without the agents' files.
  await mcp.saveServer({ ...server, projectIds: ['p'] }, server)
  // No agent has the server at this point, so the protocol can only come from the projects' list.
  await mcp.saveServer(server, { ...server, projectIds: ['p'] })
  expect(json('.claude.json').mcpServers.old.type).toBe('sse')
  const error = 'None of the chosen agents can use this server'
  expectLogged(/None of the chosen agents/)
  // Droid gets no entry for SSE, so nobody would have the new server. The save fails before other
  // copies are removed, and the list below is unchanged.
  expect(await mcp.saveServer({ ...server, providers: ['droid'] })).toEqual({ success: false, error })
  expect(await installed()).toEqual([server])
  // The path changes from `/sse` to `/mcp`, so what was known about the protocol no longer applies
  // and the server counts as plain HTTP.
  await mcp.saveServer({ ...server, url: 'https://old.test/mcp' })
  expect(json('.claude.json').mcpServers.old.type).toBe('http')
})

test('servers leave the places in which agents never looked for them', async () => {
  const entry = { command: 'npx', args: ['-y', 'tools'], env: { KEY: 'secret' } }
  // Entries in these older places are still read. The next save moves them to where the agent
  // looks, together with its own keys such as `timeout`.
  put('.droid/settings.json', { mcpServers: { tools: { ...entry, timeout: 3 } }, model: 'x' })
  put('.config/amp/settings.json', { mcpServers: { tools: entry } })
  const providers: McpServer['providers'] = ['amp', 'droid']
  expect(await installed()).toEqual([program({ providers })])
  await mcp.saveServer(program({ providers }))
  expect(json('.droid/settings.json')).toEqual({ mcpServers: {}, model: 'x' })
  expect(json('.factory/mcp.json').mcpServers.tools).toEqual({ type: 'stdio', ...entry, timeout: 3 })
  expect(json('.config/amp/settings.json')).toEqual({ mcpServers: {}, 'amp.mcpServers': { tools: entry } })
})

describe('a change of one server', () => {
  const url = 'https://docs.test/mcp'
  // Passes the listed server along with the changed one, so that only the difference between them
  // reaches the agents' copies.
  const change = async (name: string, changes: Partial<McpServer>) => {
    const shown = (await installed()).find(server => server.name === name)!
    expect(await mcp.saveServer({ ...shown, ...changes }, shown)).toEqual(saved)
  }

  test('leaves what an agent has of its own, such as its keys', async () => {
    const claude = { type: 'http', url, headers: { Key: 'claude' }, timeout: 5 }
    put('.claude.json', { mcpServers: { docs: claude } })
    put('.cursor/mcp.json', {
      mcpServers: { docs: { url: `${url}?a`, headers: { Key: 'cursor', X: '1' }, env: { A: 1 } } },
    })
    // Cursor's copy is shown, having three fields against Claude's two. Only `providers` changes,
    // so both existing entries stay untouched, and Qwen, which had none, gets all that was shown.
    await change('docs', { providers: ['claude', 'cursor', 'qwen'] })
    expect(json('.claude.json').mcpServers.docs).toEqual(claude)
    expect(json('.qwen/settings.json').mcpServers.docs).toMatchObject({
      httpUrl: `${url}?a`,
      headers: { Key: 'cursor' },
    })

    // Against the shown headers, X is gone, Y is new and Key is the same. So Claude gets Y but
    // keeps its own Key.
    await change('docs', { headers: { Key: 'cursor', Y: '2' } })
    expect(json('.claude.json').mcpServers.docs).toEqual({ ...claude, headers: { Key: 'claude', Y: '2' } })
    // The variable is still the number 1 and not "1", since a field that was not changed keeps its
    // original value.
    expect(json('.cursor/mcp.json').mcpServers.docs).toEqual({
      url: `${url}?a`,
      headers: { Key: 'cursor', Y: '2' },
      env: { A: 1 },
    })
    // The new address reaches Claude without its headers being replaced. The agents no longer
    // chosen lose their copies.
    await change('docs', { url: 'https://new.test', providers: ['claude'] })
    expect(json('.claude.json').mcpServers.docs).toMatchObject({ url: 'https://new.test', headers: { Key: 'claude' } })
    expect([json('.cursor/mcp.json'), json('.qwen/settings.json')]).toEqual([{ mcpServers: {} }, { mcpServers: {} }])
  })

  test('keeps arguments as they are unless they are changed, and a new command means the same for all', async () => {
    // A number, an empty text and a line break are what a detour through text would most easily
    // damage.
    const args = [8080, '', 'a\nb']
    put('.claude.json', { mcpServers: { tools: { command: 'x', args } } })
    put('.gemini/settings.json', { mcpServers: { tools: { httpUrl: url } } })
    // Claude's program is shown, with two fields against one. Only a variable changes, so Gemini's
    // server of the same name keeps its address and just gets the variable.
    await change('tools', { env: { A: '1' } })
    expect(json('.claude.json').mcpServers.tools).toEqual({ command: 'x', args, env: { A: '1' } })
    expect(json('.gemini/settings.json').mcpServers.tools).toMatchObject({ httpUrl: url, env: { A: '1' } })
    // A new command cannot be merged into an address, so Gemini's entry becomes the whole program.
    // Its arguments come from the shown server, where 8080 is already a text.
    await change('tools', { command: 'y' })
    const expected = { command: 'y', args: ['8080', '', 'a\nb'], env: { A: '1' } }
    expect(json('.gemini/settings.json').mcpServers.tools).toEqual(expected)
  })

  test('touches no other one of its name', async () => {
    const [own, ofProject] = [http({ providers: ['claude'] }), http({ url: `${url}/p`, projectIds: ['p'] })]
    await mcp.saveServer(own)
    // Saved without `shown`, this would replace a project server of that name, but not the agents'
    // one. Both are then listed, the agents' first.
    await mcp.saveServer(ofProject)
    expect(await installed()).toEqual([own, ofProject])
    await mcp.saveServer({ ...ofProject, headers: { a: 'b' } }, ofProject)
    await mcp.saveServer({ ...own, providers: ['amp'] }, own)
    expect(await installed()).toEqual([http({ providers: ['amp'] }), { ...ofProject, headers: { a: 'b' } }])
    await mcp.removeServer(ofProject)
    expect(await installed()).toEqual([http({ providers: ['amp'] })])
    await mcp.saveServer(ofProject)
    // The missing `projectIds` directs the removal to the agents, so the project's server of the
    // same name stays.
    await mcp.removeServer(http({ providers: ['amp'] }))
    expect(await installed()).toEqual([ofProject])
  })
})

describe('the scope of a server', () => {
  test('can be changed from agents to projects and back', async () => {
    const ofAgents = http({ providers: ['claude', 'cursor'] })
    await mcp.saveServer(ofAgents)
    const ofProject = http({ providers: ['claude'], projectIds: ['p'] })
    // With a project given, `providers` does not keep the server in Claude's settings. The copies
    // of all agents that were shown are removed.
    await mcp.saveServer(ofProject, ofAgents)
    expect(json('.claude.json')).toEqual({ mcpServers: {} })
    expect(await installed()).toEqual([ofProject])
    // An empty list of projects means that the server is saved for agents. The project's copy goes
    // because `shown` had projects.
    await mcp.saveServer(http({ providers: ['amp'], projectIds: [] }), ofProject)
    expect(await installed()).toEqual([http({ providers: ['amp'] })])
    await mcp.saveServer(ofProject, http({ providers: ['amp'] }))

    // What was only for a deleted project is for nobody. The person can still give it to others.
    run(db.deleteFrom('projects'))
    // The empty `projectIds` still marks it as a projects' server. If it were undefined, the
    // server would count as one of the agents.
    expect(await installed()).toEqual([http({ providers: [], projectIds: [] })])
  })

  test('of the projects, an unreadable list is kept before a new one is stored', async () => {
    expectLogged(/The setting "mcp_project_servers" cannot be read/)
    const rows = () => all(db.selectFrom('app_settings').select(['key', 'value']))
    // A JSON text that breaks off, so that it cannot be parsed.
    run(db.insertInto('app_settings').values({ key: 'mcp_project_servers', value: '{"docs":' }))
    expect(await installed()).toEqual([])
    expect(rows()).toHaveLength(1)
    // Both saves start at once and change the same stored list. They run in turn, or the second
    // could overwrite the first with a list that lacks it.
    await Promise.all(['a', 'b'].map(name => mcp.saveServer(http({ name, projectIds: ['p'] }))))
    expect((await installed()).map(server => server.name)).toEqual(['a', 'b'])
    // The unreadable text must still be in some row after the new list was stored.
    expect(rows().map(row => row.value)).toContain('{"docs":')
  })
})

// "__proto__" consists of permitted characters and needs a check of its own, while the empty name
// fails because the pattern asks for at least one character.
test.each([
  [http({ name: 'a b' }), 'Invalid server name: "a b"'],
  [http({ name: '__proto__' }), 'Invalid server name: "__proto__"'],
  [http({ name: '' }), 'Invalid server name: ""'],
  [http({ url: undefined }), 'The server "docs" needs an address'],
  [program({ command: '' }), 'The server "tools" needs a command'],
])('%j is refused', async (server, error) => {
  expectLogged(/Failed to save MCP server/)
  expect(await mcp.saveServer({ ...server, providers: EVERYBODY })).toEqual({ success: false, error })
  // The server is checked before any file is touched, so even with all agents chosen nothing is
  // written.
  expect(existsSync(join(home, '.claude.json'))).toBe(false)
})

test('the catalog offers 41 servers', async () => {
  const answer = await mcp.loadAll()
  // After a failed load the catalog is empty here, and the check of its length fails.
  const { catalog } = answer.success ? answer.data : { catalog: [] }
  expect(catalog).toHaveLength(41)
  // The first and the last key also fix the order of the catalog.
  expect([catalog[0]!.key, catalog[40]!.key]).toEqual(['playwright', 'devrev'])
  expect(catalog.filter(entry => entry.defaultConfig.command === 'npx' && !entry.defaultConfig.type)).toHaveLength(4)
  expect(catalog.filter(entry => entry.credentialKeys.length > 0).map(entry => entry.key)).toEqual(['context7', 'exa'])
})
