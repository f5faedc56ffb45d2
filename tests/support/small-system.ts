import { execFileSync, spawnSync } from 'node:child_process'
import { mkdirSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'

/** Whether this machine has BusyBox, of which small systems have all their tools. */
export const hasBusyBox = spawnSync('busybox').status === 0

/** Fills a folder with BusyBox's tools, but for these. Returns the folder, to be used as `PATH`. */
export function makeSmallSystem(folder: string, { without = [] }: { without?: string[] } = {}): string {
  const busybox = execFileSync('/bin/sh', ['-c', 'command -v busybox'], { encoding: 'utf8' }).trim()
  const tools = execFileSync(busybox, ['--list'], { encoding: 'utf8' }).trim().split('\n')
  mkdirSync(folder, { recursive: true })
  for (const tool of tools) if (!without.includes(tool)) symlinkSync(busybox, join(folder, tool))
  return folder
}
