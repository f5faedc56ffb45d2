import { readFile } from 'node:fs/promises'
import type { Socket } from 'node:net'

/** Linux lists the connections of programs that use IPv6 in the second file, even if they are to an IPv4 address. */
const CONNECTIONS = ['/proc/net/tcp', '/proc/net/tcp6']
/** Programs of the system, such as the one that connects a Windows browser with Linux programs on the same computer. */
const ROOT = 0

/**
 * Whether another user's program has made this connection, which came from this machine. Only Linux tells, so the answer
 * is always false elsewhere.
 */
export async function isFromOtherUser({ localPort, remotePort }: Socket): Promise<boolean> {
  const tables = await Promise.all(CONNECTIONS.map(file => readFile(file, 'utf8').catch(() => '')))
  return tables.some(table =>
    table.split('\n').some(line => {
      const [, from, to, , , , , user] = line.trim().split(/\s+/)
      const isThis = portOf(from) === remotePort && portOf(to) === localPort
      return isThis && ![ROOT, process.getuid?.()].includes(Number(user))
    }),
  )
}

/** The ports are hexadecimal, as in "0100007F:1F90". */
function portOf(address = ''): number {
  return Number.parseInt(address.slice(address.lastIndexOf(':') + 1), 16)
}
