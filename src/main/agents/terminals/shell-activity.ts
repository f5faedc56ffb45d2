import type { IExecutionContext } from '../../host/exec/index.ts'

/** Whether the shell runs another program in the foreground of its terminal. */
export async function isShellBusy(ctx: IExecutionContext, pid: number): Promise<boolean> {
  // One option for each column: on macOS, "pgid=,tpgid=" would be one column with the title ",tpgid=".
  // BusyBox's `ps` knows neither `-p` nor the second column.
  const question = 'ps -o pgid= -o tpgid= -p "$0" 2>/dev/null || cut -d " " -f 5,8 "/proc/$0/stat"'
  const { stdout } = await ctx.exec('sh', ['-c', question, String(pid)])
  const [own, inFront] = stdout.trim().split(/\s+/)
  return own !== inFront
}
