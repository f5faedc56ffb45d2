import { errorMessage } from '#shared/error-message.ts'

import { log } from '../../core/log/index.ts'
import {
  CAPTURE_TIMEOUT_MS,
  parseEnvOutput,
  PRINT_ENV_COMMAND,
  SHELL_ENV_CAPTURE_GUARD,
  withOwnPrograms,
} from '../shell-env/index.ts'
import { SshConnectionError } from './errors.ts'
import type { RemoteResult } from './remote-command.ts'
import {
  buildRemoteShellProcessEnvPrefix,
  normalizeRemoteShell,
  quoteShellArg,
  remoteShellEnvCaptureFlag,
  type RemoteShellProfile,
} from './remote-shell.ts'

const SHELL_TIMEOUT_MS = 3000

type Run = (line: string, timeout: number) => Promise<RemoteResult>

/**
 * Reads the person's login shell on the host and the environment that it builds, since programs of version managers are
 * found only there. Never fails: the plain `sh` is used if the host does not answer.
 */
export async function captureRemoteShellProfile(
  run: Run,
  { shellTimeout = SHELL_TIMEOUT_MS, envTimeout = CAPTURE_TIMEOUT_MS } = {},
): Promise<RemoteShellProfile> {
  /** Runs a line as it is, in the host's own shell and without the person's environment. */
  const ask = async (line: string, timeout: number): Promise<string> => {
    try {
      const { stdout, stderr, exitCode, signal } = await run(line, timeout)
      if (exitCode || signal) throw new Error(stderr || `Process exited with code ${exitCode}`)
      return stdout
    } catch (error) {
      // The loss of a connection is reported by its manager, and is no surprise when the person has closed it.
      if (!(error instanceof SshConnectionError))
        log.warn('Failed to ask a host for its login shell and environment:', errorMessage(error))
      return ''
    }
  }
  // Printed on a line of its own, since some shells first run files that print something.
  const answer = await ask(`printf '\\n%s' "$SHELL"`, shellTimeout)
  const shell = normalizeRemoteShell(answer.split('\n').at(-1)!)
  const guard = buildRemoteShellProcessEnvPrefix(SHELL_ENV_CAPTURE_GUARD)
  const printEnv = `${guard}${quoteShellArg(shell)} ${remoteShellEnvCaptureFlag(shell)} ${quoteShellArg(PRINT_ENV_COMMAND)}`
  // Written to a file, since background programs of the login files would keep the channel open.
  const capture =
    'file=$(mktemp) && exec 3>"$file" 4<"$file" && rm -f "$file" && ' +
    `${printEnv} </dev/null >&3 2>/dev/null && cat <&4`
  // Each command runs in a login shell of its own. So without an answer no variables are added, since the host's plain
  // path would hide the person's programs.
  const env = parseEnvOutput(await ask(`/bin/sh -c ${quoteShellArg(capture)}`, envTimeout))
  const { HOME, PATH } = env
  if (HOME && PATH) env.PATH = withOwnPrograms(PATH, HOME)
  return { shell, env, isWhole: answer !== '' && PATH !== undefined }
}
