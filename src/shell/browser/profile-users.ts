import { execFile } from 'node:child_process'
import { promisify } from 'node:util'

import { powershellArgs } from '#shared/powershell.ts'

const run = promisify(execFile)
const MAX_BYTES = 64 * 1024 * 1024

/**
 * Whether a command line is that of a browser which uses this profile and was not started by this program. Such a
 * browser ends only when the person closes it.
 */
export function isForeignBrowser(commandLine: string, profile: string): boolean {
  const words = `${commandLine.replaceAll('"', '').trim()} `
  const isBrowser = words.includes(` --user-data-dir=${profile} `) && !words.includes(' --type=')
  return isBrowser && !words.includes(' --remote-debugging-pipe ')
}

async function listCommandLines(): Promise<string[]> {
  const [program, args] =
    process.platform === 'win32'
      ? ['powershell.exe', powershellArgs('Get-CimInstance Win32_Process | ForEach-Object CommandLine')]
      : ['ps', ['-A', '-ww', '-o', 'args=']]
  const { stdout } = await run(program, args, { windowsHide: true, maxBuffer: MAX_BYTES })
  return stdout.split('\n')
}

export async function hasForeignBrowser(profile: string): Promise<boolean> {
  // Without such a list, the browser is waited for as if it were ours.
  const lines = await listCommandLines().catch(() => [])
  return lines.some(line => isForeignBrowser(line, profile))
}
