import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'

import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'

import { expectLogged } from '../../../../tests/support/logs.ts'
import { TestRepository } from '../../../../tests/support/repositories.ts'
import { LocalExecutionContext } from '../../host/exec/index.ts'
import { LocalFileSystem } from '../../host/fs/index.ts'
import { type HookConfigOptions, HookConfigWriter } from './hook-config-writer.ts'
import { openCodeVariables } from './opencode-variables.ts'

const CLAUDE = '.claude/settings.local.json'
const CODEX = '.codex/config.toml'
const PI = '.pi/extensions/tolvan-hook.ts'
const OPENCODE = '.opencode/plugins/tolvan-notifications.js'
const AGENTS = ['claude', 'codex', 'pi', 'opencode']

const writeAll = (one: HookConfigWriter, options?: HookConfigOptions) =>
  Promise.all(AGENTS.map(agent => one.writeForProvider(agent, options)))

let folder: string
let repository: TestRepository
let writer: HookConfigWriter

beforeEach(() => {
  const scratch = mkdtempSync(join(tmpdir(), 'tolvan-hook-config-'))
  const programs = join(scratch, 'bin')
  folder = join(scratch, 'work')
  mkdirSync(programs)
  repository = TestRepository.create(folder)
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
      UserPromptSubmit: [own('working')],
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
      UserPromptSubmit: [own('working')],
      Notification: [own('notification')],
    })
  })

  test('a hook that its version does not know is taken out again, since the whole file would be refused', async () => {
    const program = join(folder, '../bin/claude')
    const hookOf = async (says: string, command?: string[]) => {
      writeFileSync(program, `#!/bin/sh\n${says}\n`, { mode: 0o755 })
      await writer.writeForProvider('claude', { command })
      return JSON.parse(read(CLAUDE)).hooks.StopFailure
    }
    expect(await hookOf('echo "2.1.78 (Claude Code)"', ['claude'])).toEqual([own('error')])
    expect(await hookOf('echo "2.1.77 (Claude Code)"', ['claude'])).toBeUndefined()
    expect(await hookOf('echo "$1 (Claude Code)"', ['claude', '2.10.0'])).toEqual([own('error')])
    expect(await hookOf('echo "10.9.0"', ['claude'])).toBeUndefined()
    expect(await hookOf('echo "2.1.78 (Claude Code)"', ['sh', program])).toEqual([own('error')])
    expect(await hookOf('exit 1', ['claude'])).toBeUndefined()
    put(CLAUDE, '{"hooks":{"StopFailure":[{"mine":1}]}}')
    expect(await hookOf('echo "3.0.0 (Claude Code)"', ['claude'])).toEqual([{ mine: 1 }, own('error')])
    // Its path is not known.
    expect(await hookOf('echo "3.0.0 (Claude Code)"')).toEqual([{ mine: 1 }])
  })

  test('an agent that starts in a folder of the worktree finds its hooks there, and git shows none of them', async () => {
    repository.commit('apps', { 'apps/[one]/a.txt': 'a', 'apps/a.txt': 'a' })
    for (const cwd of ['./apps/[one]/', 'apps', 'missing', '..', '/', '.']) {
      await writer.writeForProvider('claude', { cwd })
    }
    const written = ['', 'apps/', 'apps/[one]/'].map(path => path + CLAUDE)
    expect(written.map(path => JSON.parse(read(path)).hooks.Stop)).toEqual(written.map(() => [own('stop')]))
    expect(existsSync(join(folder, 'missing'))).toBe(false)
    expect(existsSync(join(folder, '..', CLAUDE))).toBe(false)
    expect(repository.git('status', '--porcelain')).toBe('')
  })

  test('a version that tells its questions at once does not tell them again later', async () => {
    writeFileSync(join(folder, '../bin/claude'), '#!/bin/sh\necho "2.1.78 (Claude Code)"\n', { mode: 0o755 })
    await writer.writeForProvider('claude', { command: ['claude'] })
    const { hooks } = JSON.parse(read(CLAUDE))
    expect(hooks.PermissionRequest).toEqual([own('notification')])
    const { matcher } = hooks.Notification[0]
    const notices = ['permission_prompt', 'idle_prompt', 'elicitation_dialog']
    expect(notices.filter(notice => new RegExp(`^(${matcher})$`).test(notice))).toEqual(notices.slice(1))
  })

  test('what another agent writes at the same time stays', async () => {
    const ctx = new LocalExecutionContext()
    const exec = ctx.exec.bind(ctx)
    const permissions = { allow: ['Bash(ls)'] }
    vi.spyOn(ctx, 'exec').mockImplementation((...command) => {
      if (command[1]?.includes('ls-files') && !existsSync(join(folder, CLAUDE))) {
        put(CLAUDE, JSON.stringify({ permissions }))
      }
      return exec(...command)
    })
    await new HookConfigWriter(new LocalFileSystem(folder), ctx).writeForProvider('claude')
    expect(JSON.parse(read(CLAUDE))).toMatchObject({ permissions, hooks: { Stop: [own('stop')] } })
  })

  test.each(['{ "a": 1, }', '[]', '5'])('%s is left as it is', async text => {
    put(CLAUDE, text)
    await expect(writer.writeForProvider('claude')).rejects.toThrow()
    expect(read(CLAUDE)).toBe(text)
  })
})

test("a stranger's files do not block the program, whatever they hold", async () => {
  put('.gitignore', `${'\n'.repeat(1_000_000)}dist\n${CLAUDE}\n`)
  put(CLAUDE, `{ "a": 1${' '.repeat(1_000_000)}, "b": 2 }`)
  put(CODEX, `text = """\n${'notify = 1\n'.repeat(20_000)}"""\nnotify = ["TOLVAN_HOOK_PORT"]\n`)
  const before = process.threadCpuUsage()
  await writer.writeForProvider('claude')
  // CPU time in microseconds, which does not depend on how busy the machine is.
  expect(process.threadCpuUsage(before).user).toBeLessThan(10_000_000)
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

test('the plugin of earlier versions is removed from the folder, with which OpenCode starts slowly', async () => {
  const ours = '// process.env.TOLVAN_HOOK_PORT'
  put(OPENCODE, ours)
  await writer.writeForProvider('opencode')
  expect(existsSync(join(folder, '.opencode'))).toBe(false)

  put(OPENCODE, ours)
  put('.opencode/agents/mine.md', 'Be kind')
  await writer.writeForProvider('claude')
  expect(readdirSync(join(folder, '.opencode'))).toEqual(['agents'])
})

test("OpenCode loads our plugin beside the person's", async () => {
  const variables = (own?: string) => openCodeVariables(folder, { OPENCODE_CONFIG_CONTENT: own })
  const config = async (own?: string) => JSON.parse((await variables(own)).OPENCODE_CONFIG_CONTENT!)
  const { plugin } = await config()
  expect(plugin).toHaveLength(1)
  expect(await import(plugin[0])).toHaveProperty('TolvanNotifications')
  expect(await config('{ "model": "a/b", "plugin": ["x"] }')).toEqual({
    model: 'a/b',
    plugin: ['x', ...plugin],
  })
  expect(await variables('{ "plugin": "x" }')).toEqual({})
  expectLogged(/OpenCode starts without our plugin/)
  expect(await variables('{ model')).toEqual({})
})

describe('git', () => {
  const entries = (...files: string[]) => files.map(file => `${file}\n`).join('')
  const NOTIFY = 'notify = [ "bash", "-c", "curl $TOLVAN_HOOK_PORT", "_" ]\n'
  const HOOKS = '{"hooks":{"Stop":[{"hooks":[{"command":"curl $TOLVAN_HOOK_PORT"}]}]}}'
  const status = () => repository.git('status', '--porcelain', '--untracked-files=all')
  beforeEach(() => {
    repository.commit('first', { '.gitignore': 'dist\n' })
  })

  test('sees nothing of the files, so that it can rebase', async () => {
    await Promise.all([writeAll(writer), writeAll(newWriter())])
    expect([read('.gitignore'), status()]).toEqual(['dist\n', ''])
    expect(existsSync(join(folder, CODEX))).toBe(false)
    repository.git('rebase', 'HEAD')
  })

  test('shows them if the person wants that', async () => {
    await writeAll(writer, { hidesFromGit: false })
    expect(status().split('\n')).toEqual([CLAUDE, PI].map(file => `?? ${file}`))
  })

  test('keeps the version that is committed', async () => {
    repository.commit('settings', { [CLAUDE]: '{}', [CODEX]: NOTIFY })
    await writeAll(writer)
    expect([read(CLAUDE), read(CODEX), status()]).toEqual(['{}', NOTIFY, ''])
  })

  test.each([
    ['in all files', 'dist\n', entries(CODEX, CLAUDE, PI)],
    ['with the line breaks of Windows', 'dist\r\n\r\n', entries(CLAUDE).replace('\n', '\r\n')],
    ['in a file that Tolvan has made', undefined, entries(OPENCODE, CODEX)],
  ])('forgets what earlier versions have changed %s', async (_, committed, added) => {
    if (committed === undefined) repository.git('rm', '-q', '.gitignore')
    else put('.gitignore', committed)
    repository.commit('ignored files')
    put('.gitignore', (committed ?? '').replace(/\s+$/, end => end.slice(0, end.indexOf('\n') + 1)) + added)
    put(CODEX, NOTIFY)
    put(CLAUDE, HOOKS)
    put(OPENCODE, '')
    expect(status()).not.toBe('')
    await writer.writeForProvider('claude')
    expect(status()).toBe(committed?.includes('dist') && !added.includes(OPENCODE) ? `?? ${OPENCODE}` : '')
    expect(existsSync(join(folder, CODEX))).toBe(false)
  })

  test("leaves what is the person's", async () => {
    const mine = `dist\n${entries(CLAUDE)}mine\n`
    put('.gitignore', mine)
    put(CLAUDE, HOOKS)
    put(CODEX, `# My model\nmodel = "o" # best\n${NOTIFY}`)
    await writer.writeForProvider('gemini')
    expect([read('.gitignore'), read(CODEX)]).toEqual([mine, '# My model\nmodel = "o" # best\n'])
  })

  test('leaves lines that are staged', async () => {
    put('.gitignore', `dist\n${entries(CLAUDE)}`)
    put(CLAUDE, HOOKS)
    repository.git('add', '.gitignore')
    await writer.writeForProvider('gemini')
    expect(status()).toContain('M  .gitignore')
  })

  test.each([
    ['a line', `dist\n${entries(CLAUDE)}`],
    ['a file', entries(CLAUDE)],
  ])("leaves %s that hides the person's settings, at every start", async (_, mine) => {
    if (!mine.includes('dist')) repository.git('rm', '-q', '.gitignore')
    repository.commit('next')
    put('.gitignore', mine)
    put(CLAUDE, '{}')
    await Promise.all([writeAll(writer), writeAll(newWriter())])
    await writeAll(newWriter())
    expect(read('.gitignore')).toBe(mine)
  })
})
