import { execFile } from 'node:child_process'
import { promisify } from 'node:util'

import { powershellArgs } from '#shared/powershell.ts'

import type { IExecutionContext } from '../../host/exec/index.ts'

/** Whether the shell runs another program. Those in the background count on Windows only. */
export async function isShellBusy(ctx: IExecutionContext, pid: number, platform = process.platform): Promise<boolean> {
  if (ctx.supportsLocalSpawn && platform === 'win32') return isWindowsShellBusy(pid)
  // One option for each column: on macOS, "pgid=,tpgid=" would be one column with the title ",tpgid=".
  // BusyBox's `ps` knows neither `-p` nor the second column.
  const question = 'ps -o pgid= -o tpgid= -p "$0" 2>/dev/null || cut -d " " -f 5,8 "/proc/$0/stat"'
  const { stdout } = await ctx.exec('sh', ['-c', question, String(pid)])
  const [own, inFront] = stdout.trim().split(/\s+/)
  return own !== inFront
}

async function isWindowsShellBusy(pid: number): Promise<boolean> {
  // A shell that is just being started. The id itself is that of the system.
  if (pid === 0) return false
  const processes = await listWindowsProcesses()
  const start = processes.find(process => process.pid === pid)?.start ?? Infinity
  // Windows gives the ids of ended processes to new ones, so what is older than the shell had another parent.
  return processes.some(process => process.parent === pid && process.start >= start)
}

interface WindowsProcess {
  pid: number
  parent: number
  start: number
}

const LIST = `Get-CimInstance Win32_Process -Property ProcessId, ParentProcessId, CreationDate |
  ForEach-Object { "$($_.ProcessId) $($_.ParentProcessId) $($_.CreationDate.Ticks)" }`
const LIST_LIMIT_MS = 10_000

let listing: Promise<WindowsProcess[]> | undefined

/** All who ask at the same time get the same list, since PowerShell needs about a second for it. */
function listWindowsProcesses(): Promise<WindowsProcess[]> {
  listing ??= readWindowsProcesses().finally(() => (listing = undefined))
  return listing
}

async function readWindowsProcesses(): Promise<WindowsProcess[]> {
  const options = { windowsHide: true, timeout: LIST_LIMIT_MS }
  const { stdout } = await promisify(execFile)('powershell.exe', powershellArgs(LIST), options)
  return stdout.split('\n').map(line => {
    const [pid = 0, parent = 0, start = 0] = line.trim().split(' ').map(Number)
    return { pid, parent, start }
  })
}
