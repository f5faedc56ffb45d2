import { existsSync } from 'node:fs'
import { win32 } from 'node:path'

import {
  findWindowsProgram,
  isBatchFile,
  isShellLine,
  shellLineArgs,
  startBatchFile,
  windowsCommandLine,
  type WindowsMachine,
} from '../../host/exec/index.ts'
import { getWindowsShell } from '../../host/shell-env/index.ts'
import { quoteForCmdExe } from './shell-quoting.ts'
import type { LocalPtySpawnIntent, LocalPtySpawnResolution } from './spawn-intent.ts'

/** Ignores the project's shell set-up and tmux, since neither works on Windows. */
export function resolveWindowsSpawn(intent: LocalPtySpawnIntent, machine: WindowsMachine): LocalPtySpawnResolution {
  const { cwd, shellSetup, tmuxSessionName } = intent
  const warnings: string[] = []
  if (shellSetup) warnings.push('shell_setup_ignored_on_windows')
  if (tmuxSessionName) warnings.push('tmux_unsupported_on_windows')

  const shell = getWindowsShell(machine.env)
  const run = (command: string, args: string[]) => ({ command, args, cwd, env: {}, warnings })
  const runLine = (line: string) => run(shell, shellLineArgs(line))

  if (intent.kind === 'interactive-shell') return run(shell, [])
  if (intent.command.kind === 'shell-line') return runLine(intent.command.commandLine)

  const { command, args } = intent.command
  const program = findWindowsProgram({ ...machine, command, cwd }) ?? command
  if (isBatchFile(program)) {
    const start = startBatchFile(program, args, machine)
    return run(start.command, start.args)
  }
  switch (win32.extname(program).toLowerCase()) {
    case '.ps1':
      return run('powershell.exe', ['-NoProfile', '-ExecutionPolicy', 'Bypass', '-File', program, ...args])
    case '':
      // The program was not found, and cmd.exe prints that in the terminal.
      return runLine([command, ...args].map(quoteForCmdExe).join(' '))
    default:
      return run(program, args)
  }
}

/** Cmd.exe accepts 8,191 characters, and Windows itself 32,767. */
const LONGEST_SHELL_LINE = 8000
const LONGEST_LINE = 32_000

interface WindowsCommand extends Omit<WindowsMachine, 'fileExists'> {
  command: string
  args: string[]
  cwd: string
  fileExists?: WindowsMachine['fileExists']
}

/**
 * Whether Windows can pass these arguments to the program. Measures the line as it will be run, since quoting can make a
 * text several times as long.
 */
export function fitsIntoWindowsLine(start: WindowsCommand): boolean {
  const { command, args, cwd, fileExists = existsSync, ...machine } = start
  const intent: LocalPtySpawnIntent = { kind: 'run-command', cwd, command: { kind: 'argv', command, args } }
  const program = resolveWindowsSpawn(intent, { ...machine, fileExists })
  const { length } = `"${program.command}" ${windowsCommandLine(program.args)}`
  if (!isShellLine(program.args)) return length <= LONGEST_LINE
  // For cmd.exe, the command ends at a line break.
  return length <= LONGEST_SHELL_LINE && !args.some(arg => /[\r\n]/.test(arg))
}
