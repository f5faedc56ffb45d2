/** One run of an agent, and how it may go on. */
export interface AgentRun {
  isResuming: boolean
  initialPrompt?: string
  /** How often the agent is started again if it keeps ending at once. */
  respawnsLeft: number
}

/** A run of this length was no failed start. */
const LASTING_MS = 60_000
const FRESH_RESPAWNS = 2
/** A resumed session is resumed twice more; then it is begun anew, and that twice more. */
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
  const hasWorked = hasLasted || exitCode === 0
  return {
    respawnsLeft,
    isResuming: respawnsLeft > FRESH_RESPAWNS || (isNamed && exitCode === 0 && !run.isResuming),
    // Given again, it would make the agent do the whole job twice.
    initialPrompt: hasWorked ? undefined : run.initialPrompt,
  }
}
