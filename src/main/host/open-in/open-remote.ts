import { getResolvedLabel, type OpenInAppDefinition } from '#shared/open-in-apps.ts'

import { quoteShellArg } from '../ssh/index.ts'
import { firstThatWorks, startProgram } from './run-program.ts'

interface Host {
  host: string
  username: string
  port: number
}

export function buildRemoteSshAuthority(host: string, user: string): string {
  const name = host.trim()
  return name === '' || name.includes('@') || user.trim() === '' ? name : `${user.trim()}@${name}`
}

/** What runs on the host: the person's own shell in the folder, with a terminal type that the host knows. */
export function buildRemoteTerminalShellCommand(path: string): string {
  return [
    `cd ${quoteShellArg(path)}`,
    // In braces, since a variable that is set inside parentheses is lost.
    '{ infocmp "$TERM" >/dev/null 2>&1 || export TERM=xterm-256color; }',
    // Looked up first: `exec` of a missing program ends the shell.
    'for shell in "$SHELL" /bin/bash /bin/sh; do command -v "$shell" >/dev/null && exec "$shell"; done',
  ].join(' && ')
}

/** The words of the ssh command that opens a terminal in a folder of the host. */
export function buildRemoteTerminalExecArgs({ host, username, port }: Host, path: string): string[] {
  const options = ['-o', 'ControlMaster=no', '-o', 'ControlPath=none', '-p', String(port), '-t']
  // A host that begins with "-" would be read as an option.
  return ['ssh', ...options, '--', buildRemoteSshAuthority(host, username), buildRemoteTerminalShellCommand(path)]
}

function buildRemoteSshCommand(host: Host, path: string): string {
  return buildRemoteTerminalExecArgs(host, path)
    .map((word, index) => (index === 0 ? word : quoteShellArg(word)))
    .join(' ')
}

function appleScriptText(text: string): string {
  return `"${text.replace(/[\\"]/g, '\\$&')}"`
}

/** Opens a folder of an SSH host in an editor or a terminal that can reach it by itself. */
export async function openOnHost(
  app: OpenInAppDefinition,
  path: string,
  host: Host,
  openUrl: (url: string) => Promise<void>,
  platform: NodeJS.Platform = process.platform,
): Promise<void> {
  const isMac = platform === 'darwin'
  const start =
    ([command = '', ...args]: string[]) =>
    () =>
      startProgram(command, args)
  const launch = (attempts: string[][]) => firstThatWorks(attempts.map(start), `Unable to launch ${app.label}`)
  const runScripts = (name: string, script: string) =>
    startProgram('osascript', [
      '-e',
      `tell application "${name}" to ${script}`,
      '-e',
      `tell application "${name}" to activate`,
    ])

  switch (app.id) {
    case 'vscode':
    case 'vscodium':
    case 'cursor': {
      const port = host.port === 22 ? '' : `:${host.port}`
      const authority = encodeURIComponent(buildRemoteSshAuthority(host.host, host.username) + port)
      // A "#" in a folder's name would end the address.
      const folder = path.split('/').map(encodeURIComponent).join('/')
      await openUrl(`${app.id}://vscode-remote/ssh-remote+${authority}${path.startsWith('/') ? '' : '/'}${folder}`)
      return
    }
    case 'terminal':
      if (!isMac) break
      await runScripts('Terminal', `do script ${appleScriptText(buildRemoteSshCommand(host, path))}`)
      return
    case 'iterm2':
      if (!isMac) break
      await runScripts(
        'iTerm',
        `create window with default profile command ${appleScriptText(buildRemoteSshCommand(host, path))}`,
      )
      return
    case 'warp':
      if (!isMac) break
      await openUrl(`warp://action/new_window?cmd=${encodeURIComponent(buildRemoteSshCommand(host, path))}`)
      return
    case 'ghostty': {
      const words = buildRemoteTerminalExecArgs(host, path)
      const onMac = [
        ['open', '-n', '-b', 'com.mitchellh.ghostty', '--args', '-e', ...words],
        ['open', '-na', 'Ghostty', '--args', '-e', ...words],
      ]
      await launch([...(isMac ? onMac : []), ['ghostty', '-e', ...words]])
      return
    }
    case 'kitty': {
      const words = buildRemoteTerminalExecArgs(host, path)
      const onMac = [
        ['open', '-n', '-b', 'net.kovidgoyal.kitty', '--args', ...words],
        ['open', '-na', 'kitty', '--args', ...words],
      ]
      await launch([...(isMac ? onMac : []), ['kitty', ...words]])
      return
    }
    default:
  }
  throw new Error(`Remote SSH not yet implemented for ${getResolvedLabel(app, platform)}`)
}
