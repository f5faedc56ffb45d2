/** Linux's signal numbers, used on every system for local programs. SSH hosts report names. */
const SIGNAL_BY_NUMBER: Readonly<Record<number, string>> = {
  1: 'SIGHUP',
  2: 'SIGINT',
  3: 'SIGQUIT',
  4: 'SIGILL',
  5: 'SIGTRAP',
  6: 'SIGABRT',
  7: 'SIGBUS',
  8: 'SIGFPE',
  9: 'SIGKILL',
  10: 'SIGUSR1',
  11: 'SIGSEGV',
  12: 'SIGUSR2',
  13: 'SIGPIPE',
  14: 'SIGALRM',
  15: 'SIGTERM',
  17: 'SIGCHLD',
  18: 'SIGCONT',
  19: 'SIGSTOP',
  20: 'SIGTSTP',
  21: 'SIGTTIN',
  22: 'SIGTTOU',
  23: 'SIGURG',
  24: 'SIGXCPU',
  25: 'SIGXFSZ',
  26: 'SIGVTALRM',
  27: 'SIGPROF',
  28: 'SIGWINCH',
  30: 'SIGPWR',
  31: 'SIGSYS',
}
const KNOWN_SIGNAL_NAMES = new Set(Object.values(SIGNAL_BY_NUMBER))

/** The standard name of a signal, which a local program reports by number and an SSH server by name. */
export function normalizeSignal(raw: number | string | undefined): string | undefined {
  if (typeof raw !== 'string') return raw === undefined ? undefined : SIGNAL_BY_NUMBER[raw]
  const name = raw.startsWith('SIG') ? raw : `SIG${raw}`
  return KNOWN_SIGNAL_NAMES.has(name) ? name : undefined
}
