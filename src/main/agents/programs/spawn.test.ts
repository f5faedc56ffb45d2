import { execFileSync } from 'node:child_process'

import { describe, expect, onTestFinished, test, vi } from 'vitest'

import { createRandom } from '../../../../tests/support/random.ts'
import { windowsCommandLine } from '../../host/exec/index.ts'
import { buildAgentEnv, buildTerminalEnv } from './session-env.ts'
import { withPossibleTmux, type SessionOptions } from './session-options.ts'
import { argvToPosixShellLine, quoteForCmdExe } from './shell-quoting.ts'
import type { LocalPtySpawnIntent, SpawnCommand } from './spawn-intent.ts'
import { resolveLocalPtySpawn } from './spawn.ts'
import { fitsIntoWindowsLine } from './windows-spawn.ts'

test('arguments reach the program unchanged, whatever they mean to a shell', () => {
  const args = [
    '',
    `$HOME "q" 'x'`,
    '`id` $(id)',
    '#42',
    '~',
    '=ls',
    'a=b',
    '*',
    '\\n',
    'two\nlines',
    '{a,b}',
    'é!',
    `'"\n`.repeat(30_000),
  ]
  const { line, env } = argvToPosixShellLine('printf', ['%s\\0', ...args])
  for (const shell of ['sh', 'bash']) {
    const output = execFileSync(shell, ['-c', `true && ${line}`], { encoding: 'utf8', env: { ...process.env, ...env } })
    expect(output.split('\0').slice(0, -1)).toEqual(args)
  }
  expect(argvToPosixShellLine('claude', ['--resume', 'a b'])).toEqual({ line: `claude --resume 'a b'`, env: {} })
})

/** What the real program gets after cmd.exe and the batch file have each parsed the line. */
function splitLikeBatchFile(line: string): string[] {
  const parseByCmd = (text: string) => {
    // An operator that is not escaped would end the command.
    expect(text.replace(/\^./g, '')).not.toMatch(/[&|<>"%]/)
    return text.replace(/\^(.)/g, '$1')
  }
  const [, inner = ''] = /^\S+ \/d \/s \/c "(.*)"$/.exec(line) ?? []
  const [file = '', ...rest] = parseByCmd(inner).split(' ')
  return [file, ...splitWindowsLine(parseByCmd(rest.join(' ')))]
}

/** Splits a line as the C library of a Windows program does. */
function splitWindowsLine(line: string): string[] {
  const args: string[] = []
  let isQuoted = false
  let arg: string | undefined
  for (const [, slashes = '', quote, other = ''] of line.matchAll(/(\\*)(?:(")|([^\\"]))?/g)) {
    if (quote) {
      arg = (arg ?? '') + '\\'.repeat(slashes.length / 2)
      if (slashes.length % 2 === 1) arg += '"'
      else isQuoted = !isQuoted
    } else if (other === ' ' && !isQuoted) {
      if (arg !== undefined || slashes) args.push((arg ?? '') + slashes)
      arg = undefined
    } else if (slashes || other) arg = (arg ?? '') + slashes + other
  }
  return arg === undefined ? args : [...args, arg]
}

describe('what is run', () => {
  const claude: SpawnCommand = { kind: 'argv', command: 'claude', args: ['--resume', 'a b'] }

  test.each<[LocalPtySpawnIntent, NodeJS.ProcessEnv, string, string[]]>([
    [{ kind: 'interactive-shell', cwd: '/w' }, { SHELL: '/bin/zsh' }, '/bin/zsh', ['-il']],
    [
      { kind: 'interactive-shell', cwd: '/w', shellSetup: 'nvm use' },
      { SHELL: '/opt/my shells/zsh' },
      '/opt/my shells/zsh',
      ['-c', `nvm use && exec '/opt/my shells/zsh' -il`],
    ],
    [
      { kind: 'interactive-shell', cwd: '/w', shellSetup: 'nvm use' },
      { SHELL: '/usr/bin/fish' },
      '/bin/sh',
      ['-c', 'nvm use && exec /usr/bin/fish -il'],
    ],
    [
      { kind: 'run-command', cwd: '/w', command: claude, shellSetup: 'nvm use' },
      {},
      '/bin/sh',
      ['-c', `nvm use && claude --resume 'a b'`],
    ],
    [
      { kind: 'run-command', cwd: '/w', command: { kind: 'shell-line', commandLine: 'a | b' } },
      { SHELL: '' },
      '/bin/sh',
      ['-c', 'a | b'],
    ],
  ])('on Linux and macOS %o', (intent, env, command, args) => {
    const resolved = resolveLocalPtySpawn({ intent, platform: 'linux', env })
    expect(resolved).toEqual({ command, args, cwd: '/w', env: {}, warnings: [] })
  })

  describe('on Windows', () => {
    const env = { Path: 'C:\\one;;C:\\two', PATHEXT: '.EXE; CMD;.PS1' }
    const resolve = (intent: LocalPtySpawnIntent, ...files: string[]) =>
      resolveLocalPtySpawn({ intent, platform: 'win32', env, fileExists: path => files.includes(path) })
    const run = (command: string, ...args: string[]): LocalPtySpawnIntent => ({
      kind: 'run-command',
      cwd: 'C:\\w',
      command: { kind: 'argv', command, args },
    })
    const CMD = 'C:\\Windows\\System32\\cmd.exe'

    test('a program is run directly, a batch file by cmd.exe, a script by PowerShell', () => {
      expect(resolve(run('claude', 'a "b'), 'C:\\two\\claude.EXE')).toMatchObject({
        command: 'C:\\two\\claude.EXE',
        args: ['a "b'],
      })
      expect(resolve(run('claude', '"&calc', '%PATH%'), 'C:\\two\\claude.CMD')).toMatchObject({
        command: CMD,
        args: ['/d', '/s', '/c', 'C:\\two\\claude.CMD ^^^"\\^^^"^^^&calc^^^" ^^^%PATH^^^%'],
      })
      expect(resolve(run('tool.ps1', 'x')).args).toEqual([
        '-NoProfile',
        '-ExecutionPolicy',
        'Bypass',
        '-File',
        'tool.ps1',
        'x',
      ])
      expect(resolve(run('.\\tool', 'x'), 'C:\\w\\tool.PS1').command).toBe('powershell.exe')
      expect(resolve(run('gone', 'a b')).args.at(-1)).toBe('gone "a b"')
    })

    test('programs of a stranger’s branch are not found', () => {
      expect(resolve(run('claude'), 'C:\\w\\claude.EXE', 'C:\\two\\claude.EXE').command).toBe('C:\\two\\claude.EXE')
      expect(resolve(run('claude.cmd'), 'C:\\w\\claude.cmd').command).toBe(CMD)
      expect(buildAgentEnv({}, 'win32')).toMatchObject({ NoDefaultCurrentDirectoryInExePath: '1', OS: 'Windows_NT' })
    })

    /** What npm writes for a program with this first line, and for one without. */
    const npmBatchFile = (interpreter: string, options = '') =>
      [
        '@ECHO off\r\nGOTO start\r\n:find_dp0\r\nSET dp0=%~dp0\r\nEXIT /b\r\n:start\r\nSETLOCAL\r\nCALL :find_dp0\r\n',
        `IF EXIST "%dp0%\\${interpreter}.exe" (\r\n  SET "_prog=%dp0%\\${interpreter}.exe"\r\n) ELSE (`,
        `  SET "_prog=${interpreter}"\r\n  SET PATHEXT=%PATHEXT:;.JS;=;%\r\n)\r\n`,
        String.raw`endLocal & goto #_undefined_# 2>NUL || title %COMSPEC% & "%_prog%" ${options} "%dp0%\node_modules\claude\cli.js" %*`,
        '',
      ].join('\r\n')
    const PROGRAM = '@ECHO off\r\nCALL :find_dp0\r\n"%dp0%\\node_modules\\claude\\bin\\claude.exe"   %*\r\n'
    const SCRIPT = String.raw`C:\two\node_modules\claude\cli.js`

    test.each([
      [npmBatchFile('node'), ['C:\\one\\node.EXE', SCRIPT]],
      [npmBatchFile('node', '--no-warnings --x=1'), ['C:\\one\\node.EXE', '--no-warnings', '--x=1', SCRIPT]],
      [PROGRAM, [String.raw`C:\two\node_modules\claude\bin\claude.exe`]],
      // These are run by cmd.exe.
      [npmBatchFile('bash'), undefined],
      [`@SET A=1\r\n${npmBatchFile('node')}`, undefined],
      ['@"C:\\x.exe" %*', undefined],
    ])('what npm has installed is started without its batch file, so that any text can be passed', (text, start) => {
      const files = ['C:\\two\\claude.CMD', 'C:\\one\\node.EXE']
      const machine = { env, fileExists: (path: string) => files.includes(path), readText: () => text }
      const args = ['a "b" %PATH%\n\n& more']
      const { command, args: all } = resolveLocalPtySpawn({
        intent: run('claude', ...args),
        platform: 'win32',
        ...machine,
      })
      expect([command, ...all]).toEqual(start ? [...start, ...args] : [CMD, '/d', '/s', '/c', expect.any(String)])
      // Cmd.exe would cut the text at the line break.
      const fits = (...texts: string[]) =>
        fitsIntoWindowsLine({ command: 'claude', args: texts, cwd: 'C:\\w', ...machine })
      expect([fits(...args), fits('a'.repeat(9000)), fits('a'.repeat(33_000)), fits('a b')]).toEqual([
        start !== undefined,
        start !== undefined,
        false,
        true,
      ])
    })

    test('git may use long paths in agents and terminals', () => {
      onTestFinished(() => void vi.unstubAllEnvs())
      const settings = { GIT_CONFIG_COUNT: '1', GIT_CONFIG_KEY_0: 'core.longpaths', GIT_CONFIG_VALUE_0: 'true' }
      expect(buildAgentEnv({}, 'win32')).toMatchObject(settings)
      expect(buildAgentEnv({}, 'linux')).not.toHaveProperty('GIT_CONFIG_COUNT')
      vi.stubEnv('GIT_CONFIG_COUNT', '1')
      vi.stubEnv('GIT_CONFIG_KEY_0', 'core.editor')
      const variables = buildTerminalEnv('win32')
      expect(variables).toMatchObject({ GIT_CONFIG_COUNT: '2', GIT_CONFIG_KEY_0: 'core.editor' })
      expect(
        execFileSync('git', ['config', 'core.longpaths'], {
          encoding: 'utf8',
          env: { ...variables, GIT_CONFIG_VALUE_0: 'vi' },
        }),
      ).toBe('true\n')
    })

    test('a prompt that fits into the line reaches the real program of a batch file', () => {
      const next = createRandom(1)
      const random = (below: number) => Math.floor(next() * below)
      const pieces = [
        'a',
        'word ',
        ' ',
        '"',
        '\\',
        '%PATH%',
        '^',
        '&',
        '|',
        '<',
        '>',
        '(',
        ')',
        '!',
        'é',
        "'",
        '*',
        ',',
      ]
      const lengths = { possible: 0, tooLong: 0 }
      for (let round = 0; round < 300; round++) {
        const prompt = Array.from({ length: random(5000) }, () => pieces[random(pieces.length)]).join('')
        const args = ['--flag', prompt]
        const fileExists = (path: string) => path === 'C:\\two\\claude.CMD'
        if (!fitsIntoWindowsLine({ command: 'claude', args, cwd: 'C:\\w', env, fileExists })) {
          lengths.tooLong++
          continue
        }
        lengths.possible++
        const { command, args: built } = resolve(run('claude', ...args), 'C:\\two\\claude.CMD')
        const line = `${command} ${windowsCommandLine(built)}`
        expect(line.length).toBeLessThan(8191)
        expect(splitLikeBatchFile(line)).toEqual(['C:\\two\\claude.CMD', ...args])
      }
      expect(lengths.possible).toBeGreaterThan(20)
      expect(lengths.tooLong).toBeGreaterThan(20)
    })

    test('set-up and tmux are named as left out, and agents do not count as kept by tmux', () => {
      const intent = { kind: 'interactive-shell', cwd: 'C:\\w', shellSetup: 'x', tmuxSessionName: 'y' } as const
      expect(resolve(intent)).toEqual({
        command: CMD,
        args: [],
        cwd: 'C:\\w',
        env: {},
        warnings: ['shell_setup_ignored_on_windows', 'tmux_unsupported_on_windows'],
      })
      const options = { tmux: true } as SessionOptions
      expect([withPossibleTmux(options, 'win32').tmux, withPossibleTmux(options, 'darwin').tmux]).toEqual([false, true])
    })
  })
})

test('quoting for cmd.exe', () => {
  expect(['', 'bare', '50%!', 'a&b'].map(quoteForCmdExe)).toEqual(['""', 'bare', '"50%%^^!"', '"a^&b"'])
})
