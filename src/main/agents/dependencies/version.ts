import { ExecError, type IExecutionContext } from '../../host/exec/index.ts'

const VERSION_PROBE_TIMEOUT_MS = 10_000
/** Some wrong program of that name may print for ever. */
const MAX_OUTPUT = 65_536
const VERSION_RE = /\d+\.\d[\d.]*/

/** What a program says to the question for its version, also when it fails over it. */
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
