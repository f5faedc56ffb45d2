import { existsSync } from 'node:fs'
import { win32 } from 'node:path'

import { findWindowsProgram } from '../../host/exec/index.ts'
import { getWindowsEnvValue } from '../../host/shell-env/index.ts'
import { windowsCommandLine } from '../pty/index.ts'
import { batchFileLine, quoteForCmdExe } from './shell-quoting.ts'
import type { LocalPtySpawnIntent, LocalPtySpawnResolution } from './spawn.ts'

export function getWindowsShell(env: NodeJS.ProcessEnv): string {
  return getWindowsEnvValue(env, 'ComSpec') || 'C:\\Windows\\System32\\cmd.exe'
}

/** Ignores the project's shell set-up and tmux, since neither works on Windows. */
export function resolveWindowsSpawn(
  intent: LocalPtySpawnIntent,
  env: NodeJS.ProcessEnv,
  fileExists: (path: string) => boolean,
): LocalPtySpawnResolution {
  const { cwd, shellSetup, tmuxSessionName } = intent
  const warnings: string[] = []
  if (shellSetup) warnings.push('shell_setup_ignored_on_windows')
  if (tmuxSessionName) warnings.push('tmux_unsupported_on_windows')

  const shell = getWindowsShell(env)
  const run = (command: string, args: string[]) => ({ command, args, cwd, env: {}, warnings })
  const runLine = (line: string) => run(shell, ['/d', '/s', '/c', line])

  if (intent.kind === 'interactive-shell') return run(shell, [])
  if (intent.command.kind === 'shell-line') return runLine(intent.command.commandLine)

  const { command, args } = intent.command
  const program = findWindowsProgram({ command, cwd, env, fileExists }) ?? command
  switch (win32.extname(program).toLowerCase()) {
    case '.cmd':
    case '.bat':
      return runLine(batchFileLine(program, args))
    case '.ps1':
      return run('powershell.exe', ['-NoProfile', '-ExecutionPolicy', 'Bypass', '-File', program, ...args])
    case '':
      // The program was not found, and cmd.exe prints that in the terminal.
      return runLine([command, ...args].map(quoteForCmdExe).join(' '))
    default:
      return run(program, args)
  }
}

/** Cmd.exe, which runs all agents that npm has installed, accepts 8,191 characters. */
const LONGEST_LINE = 8000

interface WindowsCommand {
  command: string
  args: string[]
  cwd: string
  env: NodeJS.ProcessEnv
  fileExists?: (path: string) => boolean
}

/** Measures the line as it will be run, since quoting can make a text several times as long. */
export function fitsIntoWindowsLine({ command, args, cwd, env, fileExists = existsSync }: WindowsCommand): boolean {
  const intent: LocalPtySpawnIntent = { kind: 'run-command', cwd, command: { kind: 'argv', command, args } }
  const program = resolveWindowsSpawn(intent, env, fileExists)
  return `"${program.command}" ${windowsCommandLine(program.args)}`.length <= LONGEST_LINE
}
