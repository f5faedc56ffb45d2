import { execFileSync } from 'node:child_process'
import { chmodSync } from 'node:fs'

// Permissions do not concern root.
const isRoot = process.getuid?.() === 0

/** Lets nothing in a folder be removed or renamed. Windows refuses the same while another program works there. */
export function lockFolder(folder: string): void {
  if (isRoot) execFileSync('chattr', ['+i', folder])
  else chmodSync(folder, 0o500)
}

export function unlockFolder(folder: string): void {
  if (isRoot) execFileSync('chattr', ['-i', folder])
  else chmodSync(folder, 0o700)
}
