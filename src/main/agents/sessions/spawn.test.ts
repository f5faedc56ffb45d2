import { execFileSync } from 'node:child_process'

import { describe, expect, test } from 'vitest'

import { createRandom } from '../../../../tests/support/random.ts'
import { windowsCommandLine } from '../pty/index.ts'
import { buildAgentEnv } from './session-env.ts'
import { argvToPosixShellLine, quoteForCmdExe } from './shell-quoting.ts'
import { resolveLocalPtySpawn, type LocalPtySpawnIntent, type SpawnCommand } from './spawn.ts'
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

    test('set-up and tmux are named as left out', () => {
      const intent = { kind: 'interactive-shell', cwd: 'C:\\w', shellSetup: 'x', tmuxSessionName: 'y' } as const
      expect(resolve(intent)).toEqual({
        command: CMD,
        args: [],
        cwd: 'C:\\w',
        env: {},
        warnings: ['shell_setup_ignored_on_windows', 'tmux_unsupported_on_windows'],
      })
    })
  })
})

test('quoting for cmd.exe', () => {
  expect(['', 'bare', '50%!', 'a&b'].map(quoteForCmdExe)).toEqual(['""', 'bare', '"50%%^^!"', '"a^&b"'])
})
