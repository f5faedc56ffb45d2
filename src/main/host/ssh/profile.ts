import type { Client } from 'ssh2'

import { parseEnvOutput, PRINT_ENV_COMMAND, SHELL_ENV_CAPTURE_GUARD } from '../shell-env/index.ts'
import { runRemoteCommand, type RemoteResult } from './remote-command.ts'
import {
  buildRemoteShellProcessEnvPrefix,
  normalizeRemoteShell,
  quoteShellArg,
  remoteShellEnvCaptureFlag,
  type RemoteShellProfile,
} from './remote-shell.ts'

const SHELL_TIMEOUT_MS = 3000
const CAPTURE_TIMEOUT_MS = 5000

/** Runs a line as it is, in the host's own shell and without the person's environment. */
async function execRaw(client: Client, line: string, timeout: number): Promise<RemoteResult> {
  const result = await runRemoteCommand(client, { line, input: '' }, { timeout })
  if (result.exitCode || result.signal) throw new Error(result.stderr || `Process exited with code ${result.exitCode}`)
  return result
}

/**
 * Asks the host for the person's login shell and for the environment that it builds. Programs that version managers
 * install are found only there. Never fails: a host that answers nothing gets the plain `sh`.
 */
export async function captureRemoteShellProfile(client: Client): Promise<RemoteShellProfile> {
  const shell = await execRaw(client, 'printf %s "$SHELL"', SHELL_TIMEOUT_MS).then(
    ({ stdout }) => normalizeRemoteShell(stdout),
    () => normalizeRemoteShell(''),
  )
  const guard = buildRemoteShellProcessEnvPrefix(SHELL_ENV_CAPTURE_GUARD)
  const capture = `${guard}${quoteShellArg(shell)} ${remoteShellEnvCaptureFlag(shell)} ${quoteShellArg(PRINT_ENV_COMMAND)} </dev/null`
  const env = await execRaw(client, capture, CAPTURE_TIMEOUT_MS)
    .catch(() => execRaw(client, 'env', CAPTURE_TIMEOUT_MS))
    .then(
      ({ stdout }) => parseEnvOutput(stdout),
      () => ({}),
    )
  return { shell, env }
}
