import type { IExecutionContext } from '../../host/exec/index.ts'

/** Whether the shell runs another program in the foreground of its terminal. */
export async function isShellBusy(ctx: IExecutionContext, pid: number): Promise<boolean> {
  const { stdout } = await ctx.exec('ps', ['-o', 'pgid=,tpgid=', '-p', String(pid)])
  const [own, inFront] = stdout.trim().split(/\s+/)
  return own !== inFront
}
