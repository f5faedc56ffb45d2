import type { UsedId } from './agent-command.ts'

/** One run of an agent, and how often it may be restarted. */
export interface AgentRun {
  isResuming: boolean
  initialPrompt?: string
  /** How often the agent is started again if it keeps ending at once. */
  respawnsLeft: number
  /** The id with which the run before failed at once. This one tries it without. */
  refusedId?: UsedId
}

/** A run that lasted this long does not count as a failed start. */
export const LASTING_MS = 60_000
/** Agents that do not find their session end within this time. Some take more than ten seconds to load. */
const AT_ONCE_MS = 30_000
const FRESH_RESPAWNS = 2
/** Restarts after a run that lasted: two resume the session, then three begin a new one. */
const RESUMED_RESPAWNS = 5

/** Windows' exit code for a program that Ctrl+C has ended. It can be read as a negative number too. */
const WINDOWS_CTRL_C = 0xc000013a
/** The exit codes of programs that end in order, or because the person has pressed Ctrl+C. */
const IN_ORDER = [0, 130, WINDOWS_CTRL_C, WINDOWS_CTRL_C | 0]

export function hasFailed(exitCode: number): boolean {
  return !IN_ORDER.includes(exitCode)
}

export function firstRun(isResuming: boolean, initialPrompt?: string): AgentRun {
  return { isResuming, initialPrompt, respawnsLeft: isResuming ? RESUMED_RESPAWNS : FRESH_RESPAWNS }
}

export interface Ended {
  exitCode?: number
  ranMs: number
  /** Whose id of the session the agent was started with, if with any. */
  usedId?: UsedId
  /** What the agent was to do first, if it has not done that yet. */
  firstPrompt?: string
}

/** The run that follows one that ended by itself, or undefined when the agent is given up. */
export function nextRun(run: AgentRun, ended: Ended): AgentRun | undefined {
  const { exitCode, ranMs, usedId } = ended
  const hasLasted = ranMs >= LASTING_MS
  const respawnsLeft = (hasLasted ? RESUMED_RESPAWNS : run.respawnsLeft) - 1
  if (respawnsLeft < 0) return undefined
  const hasSession = (usedId === 'own' || usedId === 'new') && exitCode === 0 && !run.isResuming
  return {
    respawnsLeft,
    isResuming: respawnsLeft > FRESH_RESPAWNS || hasSession,
    initialPrompt: openPrompt(run, ended),
    // The person may have left the list of sessions without choosing one.
    refusedId: run.isResuming && !hasLasted ? run.refusedId : undefined,
    ...afterRefusal(run, ended),
  }
}

/** The run that the person starts after the agent has ended. It resumes the session if there is one. */
export function runOnDemand(run: AgentRun, ended: Ended): AgentRun {
  return { ...firstRun(true, openPrompt(run, ended)), ...afterRefusal(run, ended) }
}

/** Whether the agent could not start with the id of its session, but may start without it. */
export function needsOtherStart({ isResuming }: AgentRun, ended: Ended): boolean {
  return hasRefusedId(ended) && (isResuming || ended.usedId === 'new')
}

/** Whether the agent has ended before it could begin a session. */
export function isFailedStart({ isResuming }: AgentRun, { exitCode, ranMs }: Ended): boolean {
  return !isResuming && endedAtOnce(exitCode, ranMs)
}

function afterRefusal(run: AgentRun, ended: Ended): Partial<AgentRun> {
  if (!hasRefusedId(ended)) return {}
  const { usedId: refusedId, firstPrompt } = ended
  if (!needsOtherStart(run, ended)) return { refusedId }
  if (refusedId === 'told') return { refusedId, isResuming: true }
  // An agent that knows its session by this id only has one once it was given something to do.
  return { refusedId, isResuming: false, initialPrompt: run.initialPrompt ?? firstPrompt }
}

function hasRefusedId({ exitCode, ranMs, usedId }: Ended): boolean {
  return usedId !== undefined && endedAtOnce(exitCode, ranMs)
}

function endedAtOnce(exitCode: number | undefined, ranMs: number): boolean {
  return exitCode !== undefined && hasFailed(exitCode) && ranMs < AT_ONCE_MS
}

/** The first prompt, unless the agent has worked on it. Repeating it would make the agent do the whole job again. */
function openPrompt({ initialPrompt }: AgentRun, { exitCode, ranMs }: Ended): string | undefined {
  return ranMs >= LASTING_MS || exitCode === 0 ? undefined : initialPrompt
}
