import { execFileSync } from 'node:child_process'
import { chmodSync, mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'

import { parse } from 'smol-toml'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'

import { LocalExecutionContext } from '../../host/exec/index.ts'
import { LocalFileSystem } from '../../host/fs/index.ts'
import { type HookConfigOptions, HookConfigWriter } from './hook-config-writer.ts'

const CLAUDE = '.claude/settings.local.json'
const CODEX = '.codex/config.toml'
const PI = '.pi/extensions/tolvan-hook.ts'
const OPENCODE = '.opencode/plugins/tolvan-notifications.js'
const AGENTS = ['claude', 'codex', 'pi', 'opencode']

const writeAll = (one: HookConfigWriter, options?: HookConfigOptions) =>
  Promise.all(AGENTS.map(agent => one.writeForProvider(agent, options)))

let folder: string
let writer: HookConfigWriter

beforeEach(() => {
  const scratch = mkdtempSync(join(tmpdir(), 'tolvan-hook-config-'))
  const programs = join(scratch, 'bin')
  folder = join(scratch, 'work')
  mkdirSync(programs)
  mkdirSync(folder)
  vi.stubEnv('PATH', `${programs}:/usr/bin:/bin`)
  for (const agent of AGENTS) writeFileSync(join(programs, agent), '', { mode: 0o755 })
  writer = newWriter()
  return () => rmSync(scratch, { recursive: true })
})
afterEach(() => void vi.unstubAllEnvs())

const newWriter = () => new HookConfigWriter(new LocalFileSystem(folder), new LocalExecutionContext())
const read = (path: string) => readFileSync(join(folder, path), 'utf8')
function put(path: string, text: string) {
  mkdirSync(dirname(join(folder, path)), { recursive: true })
  writeFileSync(join(folder, path), text)
}

describe('Claude Code', () => {
  const own = (eventType: string) => ({
    hooks: [{ type: 'command', command: expect.stringContaining(`X-Tolvan-Event-Type: ${eventType}`) }],
  })

  test("Tolvan's hooks join the person's, whose text stays as it is", async () => {
    const before = `{
    "model": "opus",   "big": 12345678901234567890,
    "hooks": {
        "Stop": [{"hooks": [{"type": "command", "command": "say done"}]}],
        "PreToolUse": [ ]
    },
    "permissions": { "allow": ["Bash(ls)"] }
}`
    put(CLAUDE, before)
    await writer.writeForProvider('claude')
    const after = read(CLAUDE)
    expect(JSON.parse(after).hooks).toEqual({
      Stop: [{ hooks: [{ type: 'command', command: 'say done' }] }, own('stop')],
      PreToolUse: [],
      Notification: [own('notification')],
    })
    let at = 0
    for (const line of before.split('\n')) {
      at = after.indexOf(line.replace(/[\],]+$/, ''), at)
      expect(at, line).toBeGreaterThanOrEqual(0)
    }

    await writer.writeForProvider('claude')
    expect(read(CLAUDE)).toBe(after)
  })

  test("an earlier version's hook is replaced", async () => {
    put(CLAUDE, '{"hooks":{"Stop":[{"hooks":[{"command":"curl $TOLVAN_HOOK_PORT"}]},{"mine":1}],"Notification":"?"}}')
    await writer.writeForProvider('claude')
    expect(JSON.parse(read(CLAUDE)).hooks).toEqual({
      Stop: [{ mine: 1 }, own('stop')],
      Notification: [own('notification')],
    })
  })

  test.each(['{ "a": 1, }', '[]', '5'])('%s is left as it is', async text => {
    put(CLAUDE, text)
    await expect(writer.writeForProvider('claude')).rejects.toThrow()
    expect(read(CLAUDE)).toBe(text)
  })
})

describe('Codex', () => {
  const ours = ['bash', '-c', expect.stringContaining('TOLVAN_HOOK_PORT'), '_']

  test.each([
    ['an empty file', '', ''],
    ['comments', '#:schema x\r\n# My model\r\nmodel = "o" # best\r\n\r\n[tui] # ui\r\ntheme = 1\r\n', ''],
    [
      'a command of the person',
      'a = 1979-05-27\nnotify = [ # mine\n  "say",\n  "done",\n] # end\n[x]\nnotify = 1\n',
      '"say"',
    ],
    ['a text that looks like one', 'a = """\nnotify = 1\n"""\n"notify" = "x"\nb = [\n  2 ]', '"x"'],
  ])('%s stays', async (_, before, commented) => {
    put(CODEX, before)
    await writer.writeForProvider('codex')
    const after = read(CODEX)
    expect(parse(after)).toEqual({ ...parse(before), notify: ours })
    const lines = after.split('\n')
    for (const line of before.split('\n'))
      expect(
        lines.some(each => each.endsWith(line)),
        line,
      ).toBe(true)
    if (commented) expect(after).toMatch(new RegExp(`^# .*${commented}`, 'm'))
    expect(after.replaceAll('\r\n', '').includes(before.includes('\r\n') ? '\n' : '\r')).toBe(false)

    await newWriter().writeForProvider('codex')
    expect(read(CODEX)).toBe(after)
  })

  test('a file that is not valid TOML is left as it is', async () => {
    put(CODEX, 'model = ')
    await expect(writer.writeForProvider('codex')).rejects.toThrow()
    expect(read(CODEX)).toBe('model = ')
  })
})

test("a stranger's files do not block the program, whatever they hold", async () => {
  put('.gitignore', `${'\n'.repeat(1_000_000)}dist`)
  put(CLAUDE, `{ "a": 1${' '.repeat(1_000_000)}, "b": 2 }`)
  put(CODEX, `text = """\n${'notify = 1\n'.repeat(20_000)}"""\nnotify = 1\n`)
  const before = process.threadCpuUsage()
  await writer.writeForProvider('claude')
  await expect(writer.writeForProvider('codex')).rejects.toThrow('Cannot find notify')
  // CPU time in microseconds, which does not depend on how busy the machine is.
  expect(process.threadCpuUsage(before).user).toBeLessThan(10_000_000)
  expect(read('.gitignore').endsWith(`dist\n${CLAUDE}\n`)).toBe(true)
})

test('permissions and symbolic links of the files stay', async () => {
  put('elsewhere.json', '{}')
  chmodSync(join(folder, 'elsewhere.json'), 0o600)
  mkdirSync(join(folder, '.claude'))
  symlinkSync('../elsewhere.json', join(folder, CLAUDE))
  await writer.writeForProvider('claude')
  expect(JSON.parse(read('elsewhere.json'))).toHaveProperty('hooks.Stop')
  expect(statSync(join(folder, 'elsewhere.json')).mode & 0o777).toBe(0o600)
})

test('an agent that is missing, or cannot report, gets no file', async () => {
  vi.stubEnv('PATH', '/usr/bin:/bin')
  for (const agent of ['claude', 'gemini', 'constructor']) await writer.writeForProvider(agent)
  expect(await new LocalFileSystem(folder).list('', { includeHidden: true })).toMatchObject({ total: 0 })
})

test('a file of the repository is not changed', async () => {
  const git = (...args: string[]) => execFileSync('git', ['-C', folder, ...args])
  git('init', '-q')
  put(CODEX, 'model = "o"\n')
  git('add', '.')
  await writer.writeForProvider('codex')
  expect(read(CODEX)).toBe('model = "o"\n')
})

describe('.gitignore', () => {
  test('tasks that start side by side in one folder add all their files', async () => {
    put('.gitignore', 'node_modules\r\n\r\n  \r\n')
    await Promise.all([writeAll(writer), writeAll(newWriter()), newWriter().writeForProvider('claude')])
    const [first, ...added] = read('.gitignore').split('\r\n')
    expect(first).toBe('node_modules')
    expect(added.toSorted()).toEqual(['', CLAUDE, CODEX, OPENCODE, PI].toSorted())
  })

  test('nothing is added if the person does not want it', async () => {
    await writeAll(writer, { writeGitIgnoreEntries: false })
    expect(() => read('.gitignore')).toThrow('ENOENT')
  })

  test.each([
    ['.claude/', true],
    ['.claude/**', true],
    [`/${CLAUDE}`, true],
    ['.claude', false],
    ['*.json', false],
    ['.claude/*', false],
    [`# ${CLAUDE}`, false],
    [`!${CLAUDE}`, false],
  ])('%s covers the settings: %s', async (pattern, covers) => {
    put('.gitignore', pattern)
    await writer.ensureGitIgnoreEntries([CLAUDE])
    expect(read('.gitignore')).toBe(covers ? pattern : `${pattern}\n${CLAUDE}\n`)
  })
})
