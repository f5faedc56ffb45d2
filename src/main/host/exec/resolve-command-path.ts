import { ExecError, type IExecutionContext } from './types.ts'

const WHICH_TIMEOUT_MS = 5000

/** The path of a program on a machine, or undefined if it is not installed. Fails when the machine can't be reached. */
export async function resolveCommandPath(command: string, ctx: IExecutionContext): Promise<string | undefined> {
  const finder = ctx.supportsLocalSpawn && process.platform === 'win32' ? 'where' : 'which'
  try {
    const { stdout } = await ctx.exec(finder, [command], { timeout: WHICH_TIMEOUT_MS })
    return stdout.split('\n')[0]?.trim() || undefined
  } catch (error) {
    if (error instanceof ExecError) return undefined
    throw error
  }
}
