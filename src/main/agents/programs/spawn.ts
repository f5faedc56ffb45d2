import { existsSync } from 'node:fs'

import { log } from '../../core/log/index.ts'
import type { WindowsMachine } from '../../host/exec/index.ts'
import { argvToPosixShellLine, quotePosixArg, type ShellLine } from './shell-quoting.ts'
import type { LocalPtySpawnIntent, LocalPtySpawnResolution, SpawnCommand } from './spawn-intent.ts'
import { buildTmuxShellLine } from './tmux.ts'
import { resolveWindowsSpawn } from './windows-spawn.ts'

interface Options extends Omit<WindowsMachine, 'fileExists'> {
  intent: LocalPtySpawnIntent
  platform: NodeJS.Platform
  fileExists?: WindowsMachine['fileExists']
}

/** Returns the program and arguments that run the intent on this platform. */
export function resolveLocalPtySpawn({ intent, platform, fileExists = existsSync, ...machine }: Options) {
  return platform === 'win32'
    ? resolveWindowsSpawn(intent, { ...machine, fileExists })
    : resolvePosixSpawn(intent, machine.env)
}

/** Other shells, such as fish, parse our lines and quotes differently. */
const POSIX_SHELL = /(^|\/)(sh|bash|dash|ash|zsh|ksh\d*|mksh|yash)$/

function resolvePosixSpawn(intent: LocalPtySpawnIntent, env: NodeJS.ProcessEnv): LocalPtySpawnResolution {
  const { cwd, shellSetup, tmuxSessionName } = intent
  const ownShell = env.SHELL || '/bin/sh'

  const isInteractive = intent.kind === 'interactive-shell'
  if (isInteractive && !shellSetup && !tmuxSessionName) {
    return { command: ownShell, args: ['-il'], cwd, env: {}, warnings: [] }
  }
  const { line: wanted, env: variables } = isInteractive
    ? { line: `exec ${quotePosixArg(ownShell)} -il`, env: {} }
    : commandLine(intent.command)
  const line = shellSetup ? `${shellSetup} && ${wanted}` : wanted
  const shell = POSIX_SHELL.test(ownShell) ? ownShell : '/bin/sh'
  const text = tmuxSessionName ? buildTmuxShellLine(tmuxSessionName, line, { shell, isInteractive }) : line
  return { command: shell, args: ['-c', text], cwd, env: variables, warnings: [] }
}

function commandLine(command: SpawnCommand): ShellLine {
  if (command.kind === 'shell-line') return { line: command.commandLine, env: {} }
  return argvToPosixShellLine(command.command, command.args)
}

export function logLocalPtySpawnWarnings(source: string, warnings: string[], context: Record<string, unknown>): void {
  if (warnings.length > 0) log.warn(`${source}: local PTY platform warning`, { ...context, warnings })
}
