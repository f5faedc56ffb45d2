import { execFileSync } from 'node:child_process'

import { describe, expect, test } from 'vitest'

import { argvToPosixShellLine, quoteForCmdExe } from './shell-quoting.ts'
import { resolveLocalPtySpawn, type LocalPtySpawnIntent, type SpawnCommand } from './spawn.ts'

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
