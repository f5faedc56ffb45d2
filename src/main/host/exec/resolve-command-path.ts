import { ExecError, type IExecutionContext } from './types.ts'

const WHICH_TIMEOUT_MS = 5000

/** Where a program is found on the search path of a machine; undefined when it is not. Fails when the machine cannot be asked. */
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
