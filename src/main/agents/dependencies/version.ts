import { ExecError, type IExecutionContext } from '../../host/exec/index.ts'

const VERSION_PROBE_TIMEOUT_MS = 10_000
/** Another program of the same name may print for ever. */
const MAX_OUTPUT = 65_536
const VERSION_RE = /\d+(?:\.\d+)+/

/** What a program prints when asked for its version, even if it exits with an error. */
export async function runVersionProbe(path: string, args: string[], ctx: IExecutionContext): Promise<string> {
  try {
    const { stdout, stderr } = await ctx.exec(path, args, { timeout: VERSION_PROBE_TIMEOUT_MS, maxBuffer: MAX_OUTPUT })
    return stdout || stderr
  } catch (error) {
    return error instanceof ExecError ? error.stdout || error.stderr : ''
  }
}

export function parseVersion(output: string): string | null {
  const line = output.trim().split('\n')[0]!.trim()
  return VERSION_RE.exec(line)?.[0] ?? (line || null)
}
