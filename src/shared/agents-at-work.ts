/** Warns before agents are ended in the middle of their work. */
export const warnOfEndedAgents = (count: number): string =>
  count === 1 ? 'An agent is at work and will be ended.' : `${count} agents are at work and will be ended.`

/** Warns before programs are ended that run in these terminals. */
export function warnOfEndedPrograms(terminals: string[]): string {
  return terminals.length === 1
    ? `A program runs in the terminal ${terminals[0]} and will be ended.`
    : `Programs run in ${terminals.length} terminals and will be ended: ${terminals.join(', ')}.`
}
