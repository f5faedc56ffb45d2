import { ExecError, type IExecutionContext } from '../../host/exec/index.ts'

/** Short, since git commands wait for the token. */
const PATIENCE_MS = 5000

/**
 * Returns the token with which the `gh` program is signed in, or null when it is not signed in or not installed.
 * Returns undefined when it does not answer in time, for example because the keyring is locked.
 */
export async function extractGhCliToken(context: IExecutionContext): Promise<string | null | undefined> {
  try {
    // Without a host name `gh` may return the token of another GitHub server.
    const { stdout } = await context.exec('gh', ['auth', 'token', '--hostname', 'github.com'], { timeout: PATIENCE_MS })
    return stdout.trim() || null
  } catch (error) {
    return error instanceof ExecError && error.killed ? undefined : null
  }
}
