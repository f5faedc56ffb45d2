/** One run of an agent, and how often it may be restarted. */
export interface AgentRun {
  isResuming: boolean
  initialPrompt?: string
  /** How often the agent is started again if it keeps ending at once. */
  respawnsLeft: number
}

/** A run that lasted this long does not count as a failed start. */
export const LASTING_MS = 60_000
/** Agents that do not find their session end after a second or two, if the machine is not busy. */
const AT_ONCE_MS = 10_000
const FRESH_RESPAWNS = 2
/** Restarts after a run that lasted: two resume the session, then three begin a new one. */
const RESUMED_RESPAWNS = 5

export function firstRun(isResuming: boolean, initialPrompt?: string): AgentRun {
  return { isResuming, initialPrompt, respawnsLeft: isResuming ? RESUMED_RESPAWNS : FRESH_RESPAWNS }
}

export interface Ended {
  exitCode?: number
  ranMs: number
  /** The agent knows its session by the conversation's id, and refuses to begin the same session twice. */
  isNamed: boolean
}

/** The run that follows one that ended by itself, or undefined when the agent is given up. */
export function nextRun(run: AgentRun, { exitCode, ranMs, isNamed }: Ended): AgentRun | undefined {
  const hasLasted = ranMs >= LASTING_MS
  const respawnsLeft = (hasLasted ? RESUMED_RESPAWNS : run.respawnsLeft) - 1
  if (respawnsLeft < 0) return undefined
  // Such an agent only has a session once it was given something to do.
  const hasNoSession = isNamed && run.isResuming && Boolean(exitCode) && ranMs < AT_ONCE_MS
  const goesOn = respawnsLeft > FRESH_RESPAWNS || (isNamed && exitCode === 0 && !run.isResuming)
  return {
    respawnsLeft,
    isResuming: goesOn && !hasNoSession,
    initialPrompt: openPrompt(run, { exitCode, ranMs }),
  }
}

/** The run that the person starts after the agent has ended. It resumes the session if there is one. */
export function runOnDemand(run: AgentRun, ended: Omit<Ended, 'isNamed'>): AgentRun {
  return firstRun(true, openPrompt(run, ended))
}

/** The first prompt, unless the agent has worked on it. Repeating it would make the agent do the whole job again. */
function openPrompt({ initialPrompt }: AgentRun, { exitCode, ranMs }: Omit<Ended, 'isNamed'>): string | undefined {
  return ranMs >= LASTING_MS || exitCode === 0 ? undefined : initialPrompt
}
