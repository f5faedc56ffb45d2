import { readFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'

export interface SshConfigHost {
  /** The text after `Host`. Several names are not split. */
  host: string
  hostname?: string
  user?: string
  port?: number
  identityFile?: string
  identityAgent?: string
}

export function expandHome(path: string): string {
  return /^~([/\\]|$)/.test(path) ? join(homedir(), path.slice(1)) : path
}

/** The hosts that the person's `~/.ssh/config` names one by one; blocks with wildcards are left out. */
export async function parseSshConfigFile(): Promise<SshConfigHost[]> {
  const text = await readFile(join(homedir(), '.ssh', 'config'), 'utf8').catch(() => '')
  const hosts: SshConfigHost[] = []
  let current: SshConfigHost | undefined
  for (const line of text.split('\n')) {
    const [, keyword = '', value = ''] = /^(\w+)\s+(.+)$/.exec(line.trim()) ?? []
    switch (keyword.toLowerCase()) {
      case 'host':
        current = /[*?]/.test(value) ? undefined : { host: value }
        if (current) hosts.push(current)
        break
      case 'hostname':
        if (current) current.hostname = value
        break
      case 'user':
        if (current) current.user = value
        break
      case 'port':
        if (current && /^\d+$/.test(value)) current.port = Number(value)
        break
      case 'identityfile':
        if (current) current.identityFile = readPath(value)
        break
      case 'identityagent':
        if (current) current.identityAgent = readPath(value)
        break
      default:
    }
  }
  return hosts
}

function readPath(value: string): string {
  return expandHome(value.replace(/^(["'])(.*)\1$/, '$2'))
}

/** The `IdentityAgent` that the configuration names for a host, by its alias or by its real name. */
export async function resolveIdentityAgent(hostname: string): Promise<string | undefined> {
  const name = hostname.toLowerCase()
  const hosts = await parseSshConfigFile()
  return hosts.find(({ host, hostname: real }) => [host, real].some(text => text?.toLowerCase() === name))
    ?.identityAgent
}

/** The socket of the agent that signs for the person on a host. */
export async function findAgentSocket(hostname: string): Promise<string | undefined> {
  const named = await resolveIdentityAgent(hostname)
  if (named === 'none') return undefined
  if (named?.startsWith('$')) return process.env[named.slice(1)]
  if (named && named !== 'SSH_AUTH_SOCK') return named
  return process.env.SSH_AUTH_SOCK || (process.platform === 'win32' ? '\\\\.\\pipe\\openssh-ssh-agent' : undefined)
}
