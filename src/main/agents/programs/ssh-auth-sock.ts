import { execFileSync } from 'node:child_process'
import { lstatSync, readdirSync, statSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { dirname, join } from 'node:path'

/** Where SSH agents put their sockets: macOS itself, 1Password, OpenSSH, GNOME Keyring and GnuPG. */
function commonLocations(): string[] {
  return [
    '/private/tmp/com.apple.launchd.*/Listeners',
    join(homedir(), 'Library/Group Containers/2BUA8C4S2C.com.1password/t/agent.sock'),
    join(tmpdir(), 'ssh-??????????/agent.*'),
    join(homedir(), '.ssh/agent.*'),
    join(tmpdir(), 'keyring-*/ssh'),
    join(homedir(), '.gnupg/S.gpg-agent.ssh'),
  ]
}

/** The socket of a running SSH agent. A program started from the desktop is often not told of it. */
export function detectSshAuthSock(): string | undefined {
  if (process.env.SSH_AUTH_SOCK) return process.env.SSH_AUTH_SOCK
  if (process.platform === 'win32') return undefined
  return askLaunchd() || commonLocations().flatMap(expandGlob).find(isOwnSocket)
}

function askLaunchd(): string | undefined {
  if (process.platform !== 'darwin') return undefined
  try {
    return execFileSync('launchctl', ['getenv', 'SSH_AUTH_SOCK'], { encoding: 'utf8', timeout: 1000 }).trim()
  } catch {
    return undefined
  }
}

/** Only the person's own sockets count: another user could place one there, and use the keys that are added to it. */
function isOwnSocket(path: string): boolean {
  const isOwn = ({ uid }: { uid: number }) => uid === process.getuid?.()
  try {
    const socket = statSync(path)
    return socket.isSocket() && isOwn(socket) && isOwn(lstatSync(dirname(path)))
  } catch {
    return false
  }
}

/** The existing paths that match an absolute pattern with "*" and "?". */
export function expandGlob(pattern: string): string[] {
  let paths = ['/']
  for (const segment of pattern.split('/').filter(Boolean)) {
    const matches = /[*?]/.test(segment) ? (dir: string) => namesLike(dir, segment) : () => [segment]
    paths = paths.flatMap(dir => matches(dir).map(name => join(dir, name)))
  }
  return paths
}

function namesLike(dir: string, pattern: string): string[] {
  const source = pattern
    .replace(/[.+^${}()|[\]\\]/g, '\\$&')
    .replaceAll('*', '.*')
    .replaceAll('?', '.')
  try {
    return readdirSync(dir).filter(name => new RegExp(`^${source}$`, 's').test(name))
  } catch {
    return []
  }
}
