import { getProvider, makePtyId } from '#shared/agent-catalog/index.ts'

import { log } from '../../core/log/index.ts'
import { agentStates, type AgentStates } from '../agent-states/index.ts'
import { agentEventReporter, type AgentEventReporter } from '../hook-server/index.ts'
import type { IPtySession } from '../pty/index.ts'
import type { ClassifierResult } from './classifier.ts'
import { createClassifier } from './classifiers.ts'
import { createEmissionGuard } from './emission-guard.ts'
import { isSubstantiveOutput, stripAnsi } from './strip-ansi.ts'

/** An agent that prints nothing for this long has paused. Its output is then searched for the reason. */
const IDLE_THRESHOLD_MS = 2500
/** An agent may still draw its prompt after its hook has reported that it is done. */
const DRAWS_AFTER_HOOK_MS = 1000
/** Moves the cursor to a fixed position on the screen. */
// oxlint-disable-next-line no-control-regex
const PLACED = /\x1b\[[\d;]*H/

export interface ClassifiedSession {
  pty: Pick<IPtySession, 'onData' | 'onExit'>
  providerId: string
  projectId: string
  taskId: string
  conversationId: string
  /** The agent goes on with an old conversation. It first prints the old texts again, which must not be classified. */
  isResumed?: boolean
}

/** Reports what an agent is doing from its output, for as long as the session lives. */
export function wireAgentClassifier(
  { pty, isResumed = false, ...identity }: ClassifiedSession,
  reporter: Pick<AgentEventReporter, 'report' | 'hasHookSpoken'> = agentEventReporter,
  states: Pick<AgentStates, 'hooks' | 'note'> = agentStates,
): void {
  const { hookFile, supportsHooks, hooksReportAll } = getProvider(identity.providerId) ?? {}
  const hasHooks = supportsHooks || hookFile !== undefined
  const all = createClassifier(identity.providerId)
  /** Reads only what the agent has printed since the person addressed it. */
  const latest = createClassifier(identity.providerId)
  let isAddressed = false
  const guard = createEmissionGuard()
  const ptyId = makePtyId(identity.providerId, identity.conversationId)
  let lastOutput = 0
  /** The latest visible output, if printing it again changes nothing on the screen. */
  let lastDrawn: string | undefined
  let idleTimer: NodeJS.Timeout | undefined
  let isMuted = isResumed

  const checkIn = (ms: number) => {
    clearTimeout(idleTimer)
    idleTimer = setTimeout(() => {
      check().catch((error: unknown) => log.warn('wireAgentClassifier: idle check failed', { error: String(error) }))
    }, ms)
  }
  const check = async () => {
    if (isMuted) return
    const news = latest.classify()
    // An agent can ask the same again, or be done again, right after an answer.
    if (news && isAddressed) {
      guard.forgetLast()
      isAddressed = false
    }
    const result = news ?? onlyPrompt(all.classify())
    const cooldown = guard.cooldownLeft()
    if (!guard.shouldEmit(result)) {
      // An agent that waits for an answer prints nothing more, so no output would start another check.
      if (result && cooldown > 0) checkIn(cooldown)
      return
    }
    const since = hooksReportAll ? 0 : lastOutput - DRAWS_AFTER_HOOK_MS
    if (result?.type === 'interrupted') {
      states.note(identity.conversationId, 'stopped')
      return
    }
    // Hooks don't report that the agent could not go on.
    const isUnreported = hasHooks && result?.type === 'error'
    if (!result || (!isUnreported && reporter.hasHookSpoken(ptyId, since))) return
    const { type, ...payload } = result
    const timestamp = Date.now() - Math.round(performance.now() - lastOutput)
    await reporter.report({ ...identity, type, source: 'classifier', ptyId, timestamp, payload })
  }

  const stopListening = states.hooks.on('agent:addressed', id => {
    if (id !== identity.conversationId) return
    isMuted = false
    isAddressed = true
    guard.endCooldown()
    latest.reset()
    if (hasHooks) all.reset()
  })
  pty.onExit(() => {
    stopListening()
    clearTimeout(idleTimer)
    all.reset()
    latest.reset()
  })
  pty.onData(chunk => {
    // The same text again is only something that blinks while the agent waits for an answer.
    if (chunk === lastDrawn) return
    const isVisible = isSubstantiveOutput(chunk)
    // Control sequences must not push visible text out of the buffer.
    for (const reader of [all, latest]) reader.add(isVisible ? chunk : stripAnsi(chunk))
    if (!isVisible) return
    lastDrawn = PLACED.test(chunk) ? chunk : undefined
    guard.onVisibleChunk()
    lastOutput = performance.now()
    checkIn(IDLE_THRESHOLD_MS)
  })
}

/**
 * What an agent printed before the person addressed it is answered, except for its prompt: some agents without hooks
 * print that only once.
 */
function onlyPrompt(result: ClassifierResult | undefined): ClassifierResult | undefined {
  return result?.type === 'notification' && result.notificationType === 'idle_prompt' ? result : undefined
}
