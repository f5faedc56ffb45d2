import { ExecError, type IExecutionContext } from '../../host/exec/index.ts'

/** Git commands wait for the answer. */
const PATIENCE_MS = 5000

/**
 * The token with which the `gh` program is signed in, or null when it is not, or is not there. Undefined when it did
 * not come to an answer: it may be waiting for a locked keyring.
 */
export async function extractGhCliToken(context: IExecutionContext): Promise<string | null | undefined> {
  try {
    // Without the host it answers with the token of any other that the person uses.
    const { stdout } = await context.exec('gh', ['auth', 'token', '--hostname', 'github.com'], { timeout: PATIENCE_MS })
    return stdout.trim() || null
  } catch (error) {
    return error instanceof ExecError && error.killed ? undefined : null
  }
}
