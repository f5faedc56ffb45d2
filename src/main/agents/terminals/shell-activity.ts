import type { IExecutionContext } from '../../host/exec/index.ts'

/** Whether the shell runs another program in the foreground of its terminal. */
export async function isShellBusy(ctx: IExecutionContext, pid: number): Promise<boolean> {
  // One option for each column: on macOS, "pgid=,tpgid=" would be one column with the title ",tpgid=".
  const { stdout } = await ctx.exec('ps', ['-o', 'pgid=', '-o', 'tpgid=', '-p', String(pid)])
  const [own, inFront] = stdout.trim().split(/\s+/)
  return own !== inFront
}
