/** The login shell of the person on the host, and the environment it builds at login. */
export interface RemoteShellProfile {
  shell: string
  env: Record<string, string>
}

const DEFAULT_REMOTE_SHELL = '/bin/sh'
const LOGIN_SHELLS = new Set(['bash', 'ksh', 'zsh'])
const BASIC_POSIX_SHELLS = new Set(['dash', 'sh'])
/** They describe the shell that was asked, not the one that runs the next command. */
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

/** What a host is asked to run. */
export interface RemoteCommand {
  line: string
  /** To be written to the command's standard input as soon as it is open. */
  input: string
}

/**
 * Runs a shell text in the person's login shell on the host, with the captured variables and `env` over them.
 * The variables travel in the input: everybody on the host can read the line in the list of processes.
 */
export function buildRemoteShellCommand(
  profile: RemoteShellProfile,
  command: string,
  env: Record<string, string> = {},
  { terminal = false } = {},
): RemoteCommand {
  const shell = normalizeRemoteShell(profile.shell)
  let input = buildRemoteShellEnvPrefix(profile.env) + buildRemoteShellEnvPrefix(env)
  // A terminal turns the Return key into the end of a line, and so every such character.
  if (terminal) input = input.replaceAll('\r', `'"$(printf '\\r')"'`)
  const size = Buffer.byteLength(input)
  const steps = terminal
    ? // What the person types may follow at once, so not a byte more may be read.
      [size > 0 && `eval "$(dd bs=1 count=${size} 2>/dev/null)"`, 'stty echo icanon isig ixon']
    : [size > 0 && `eval "$(head -c ${size})"`, 'exec </dev/null']
  const script = [...steps.filter(Boolean), command].join('; ')
  return { line: `${quoteShellArg(shell)} ${remoteShellCommandFlag(shell)} ${quoteShellArg(script)}`, input }
}

/** A new terminal shows none of its first input and acts on none of it, until the script above has read it. */
export const TERMINAL_MODES = { ECHO: 0, ICANON: 0, ISIG: 0, IXON: 0 } as const
