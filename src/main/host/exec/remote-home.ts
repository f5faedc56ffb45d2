import type { IExecutionContext } from './types.ts'

/** The home folder of the user that an SSH host knows us as. */
export async function resolveRemoteHome(ctx: IExecutionContext): Promise<string> {
  const { stdout } = await ctx.exec('sh', ['-c', 'printf %s "$HOME"'])
  const home = stdout.trim()
  if (!home) throw new Error('Remote home directory is empty')
  return home
}
