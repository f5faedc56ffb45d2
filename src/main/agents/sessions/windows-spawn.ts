import { win32 } from 'node:path'

import { getWindowsEnvValue } from '../../host/shell-env/index.ts'
import { batchFileLine, quoteForCmdExe } from './shell-quoting.ts'
import type { LocalPtySpawnIntent, LocalPtySpawnResolution } from './spawn.ts'

/** What Windows takes for a program, where nobody has said otherwise. */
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

/** Without a project's shell set-up and without tmux: neither is made for Windows. */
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
      // Nowhere to be found: cmd.exe says so in the terminal.
      return runLine([command, ...args].map(quoteForCmdExe).join(' '))
    default:
      return run(program, args)
  }
}

/** Where Windows itself would find a program that was named without its extension. */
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
