import { readdirSync, readFileSync, readlinkSync } from 'node:fs'

/** The TCP ports on which a process of this Linux machine listens. Every user can find them by trying all. */
export function listeningPorts(pid: number): number[] {
  const inodes = new Set<string>()
  for (const fd of readdirSync(`/proc/${pid}/fd`)) {
    const inode = /^socket:\[(\d+)\]$/.exec(readlinkSync(`/proc/${pid}/fd/${fd}`))?.[1]
    if (inode) inodes.add(inode)
  }
  const lines = readFileSync(`/proc/${pid}/net/tcp`, 'utf8').split('\n').slice(1)
  return lines.flatMap(line => {
    const [, local, , state, , , , , , inode] = line.trim().split(/\s+/)
    return state === '0A' && inode && inodes.has(inode) ? [parseInt(local!.split(':')[1]!, 16)] : []
  })
}
