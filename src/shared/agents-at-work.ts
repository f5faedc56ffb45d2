/** Warns before agents are ended in the middle of their work. */
export const warnOfEndedAgents = (count: number): string =>
  count === 1 ? 'An agent is at work and will be ended.' : `${count} agents are at work and will be ended.`
