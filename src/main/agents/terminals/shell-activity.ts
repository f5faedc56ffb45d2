import type { IExecutionContext } from '../../host/exec/index.ts'

/** Whether a shell has lent its terminal to another program, for which it waits. */
export async function isShellBusy(ctx: IExecutionContext, pid: number): Promise<boolean> {
  const { stdout } = await ctx.exec('ps', ['-o', 'pgid=,tpgid=', '-p', String(pid)])
  const [own, inFront] = stdout.trim().split(/\s+/)
  return own !== inFront
}
