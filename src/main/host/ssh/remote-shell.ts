/** The login shell of the person on the host, and the environment it builds at login. */
export interface RemoteShellProfile {
  shell: string
  env: Record<string, string>
  /** False if the host has not told all of this in time. */
  isWhole: boolean
}

const DEFAULT_REMOTE_SHELL = '/bin/sh'
const LOGIN_SHELLS = new Set(['bash', 'ksh', 'zsh'])
const BASIC_POSIX_SHELLS = new Set(['dash', 'sh'])
/** These describe the shell that was asked, not the one that runs the next command. */
const VOLATILE_ENV_KEYS = new Set(['_', 'PWD', 'OLDPWD', 'SHLVL', 'COLUMNS', 'LINES'])

export function quoteShellArg(arg: string): string {
  return `'${arg.replaceAll("'", `'\\''`)}'`
}

export function isValidEnvVarName(name: string): boolean {
  return /^[A-Za-z_][A-Za-z0-9_]*$/.test(name)
}

export function shouldForwardEnvKey(key: string): boolean {
  return isValidEnvVarName(key) && !VOLATILE_ENV_KEYS.has(key)
}

export function shellBasename(shell: string): string {
  return shell.slice(shell.lastIndexOf('/') + 1)
}

/** Command lines are written for POSIX shells; a person with another one gets the host's `sh`. */
export function normalizeRemoteShell(raw: string): string {
  const shell = raw.trim()
  const name = shellBasename(shell)
  return shell.startsWith('/') && (LOGIN_SHELLS.has(name) || BASIC_POSIX_SHELLS.has(name))
    ? shell
    : DEFAULT_REMOTE_SHELL
}

export function remoteShellCommandFlag(shell: string): string {
  return BASIC_POSIX_SHELLS.has(shellBasename(shell)) ? '-c' : '-lc'
}

export function remoteShellEnvCaptureFlag(shell: string): string {
  return BASIC_POSIX_SHELLS.has(shellBasename(shell)) ? '-ic' : '-ilc'
}

export function buildRemoteShellEnvPrefix(env: Record<string, string>): string {
  return forwardable(env)
    .map(([name, value]) => `export ${name}=${quoteShellArg(value)}; `)
    .join('')
}

export function buildRemoteShellProcessEnvPrefix(env: Record<string, string>): string {
  const words = forwardable(env).map(([name, value]) => quoteShellArg(`${name}=${value}`))
  return words.length > 0 ? `env ${words.join(' ')} ` : ''
}

function forwardable(env: Record<string, string>): [string, string][] {
  return Object.entries(env).filter(([name]) => shouldForwardEnvKey(name))
}

/** A command as it is sent to a host. */
export interface RemoteCommand {
  line: string
  /** To be written to the command's standard input as soon as it is open. */
  input: string
  /** The command's own output starts after this text, on both streams, since login files may print something first. */
  mark?: string
}

const MARK = '\x1etolvan\x1e'
/** Written as escapes, since some shells print each line that they run, and must not print the mark by that. */
const PRINT_MARK = String.raw`printf '\036tolvan\036'; printf '\036tolvan\036' >&2`

/**
 * Builds a command that runs a shell text in the person's login shell on the host, with the captured variables and
 * `env`.
 *
 * The text is sent as input, since everybody on the host can read the command line in the list of processes. Also, the
 * host may parse that line with any shell, and fish and tcsh treat quotes differently from a POSIX shell.
 */
export function buildRemoteShellCommand(
  profile: RemoteShellProfile,
  command: string,
  env: Record<string, string> = {},
  { terminal = false, name }: { terminal?: boolean; name?: string } = {},
): RemoteCommand {
  const shell = normalizeRemoteShell(profile.shell)
  const variables = buildRemoteShellEnvPrefix(profile.env) + buildRemoteShellEnvPrefix(env)
  const setUp = terminal ? 'stty echo icanon isig ixon' : `exec </dev/null; ${PRINT_MARK}`
  const text = `#{\n${variables}${setUp}; ${command}\n#}`
  const size = Buffer.byteLength(text)
  // In a terminal, typed text may follow at once, so exactly this many bytes are read. A terminal also converts
  // carriage returns, so they are sent as another character.
  const read = terminal ? `dd bs=1 count=${size} 2>/dev/null | tr "\\001" "\\015"` : `head -c ${size}`
  const script =
    `tolvan_text=$(${read}); case $tolvan_text in "#{"*"#}") eval "$tolvan_text";; ` +
    '*) echo "The login files of this host read the input of commands." >&2; exit 126;; esac'
  const label = name === undefined ? '' : ` # ${name}`
  return {
    line: `${quoteShellArg(shell)} ${remoteShellCommandFlag(shell)} ${quoteShellArg(script + label)}`,
    // The line breaks replace a first line that the login files may have read. Otherwise the script would wait for
    // ever.
    input: terminal ? text.replaceAll('\r', '\u0001') : `${text}\n\n\n`,
    mark: terminal ? undefined : MARK,
  }
}

/** A new terminal neither shows nor interprets its first input, until the script above has read it. */
export const TERMINAL_MODES = { ECHO: 0, ICANON: 0, ISIG: 0, IXON: 0 } as const
