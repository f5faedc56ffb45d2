import { win32 } from 'node:path'

import { getWindowsEnvValue } from '../../host/shell-env/index.ts'
import { batchFileLine, quoteForCmdExe } from './shell-quoting.ts'
import type { LocalPtySpawnIntent, LocalPtySpawnResolution } from './spawn.ts'

/** The extensions of programs that Windows uses by default. */
export const USUAL_PATHEXT = '.COM;.EXE;.BAT;.CMD;.VBS;.VBE;.JS;.JSE;.WSF;.WSH;.MSC'

interface CommandSearch {
  command: string
  cwd: string
  env: NodeJS.ProcessEnv
  fileExists: (path: string) => boolean
}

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
  const program = resolveWindowsCommandPath({ command, cwd, env, fileExists }) ?? command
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

/** Finds a program that was named without its extension, in the same order as Windows. */
export function resolveWindowsCommandPath({ command, cwd, env, fileExists }: CommandSearch): string | undefined {
  if (win32.extname(command)) return undefined
  const list = (text: string) => text.split(';').filter(Boolean)
  const folders = /[\\/]/.test(command) ? [cwd] : [cwd, ...list(getWindowsEnvValue(env, 'PATH') ?? '')]
  const extensions = list(getWindowsEnvValue(env, 'PATHEXT') ?? USUAL_PATHEXT)
    .map(extension => extension.trim())
    .filter(Boolean)
    .map(extension => (extension.startsWith('.') ? extension : `.${extension}`))
  for (const folder of folders) {
    const base = win32.isAbsolute(command) ? command : win32.join(folder, command)
    const extension = extensions.find(candidate => fileExists(base + candidate))
    if (extension) return base + extension
  }
  return undefined
}
