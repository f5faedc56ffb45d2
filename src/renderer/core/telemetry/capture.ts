import { rpc } from '../rpc/index.ts'
import { focusTracker } from './focus-tracker.ts'
import { getTelemetryScope } from './scope.ts'
import { getSessionId } from './session-id.ts'

/**
 * Sends an event to the analytics. The main process decides whether they are enabled. Returns at once and never throws.
 */
export function captureTelemetry(event: string, properties: Record<string, unknown> = {}): void {
  const described = { ...focusTracker.getContext(), ...properties }
  getSessionId()
    .then(sessionId => {
      // Read as late as possible: a person who leaves a task right now is no longer in its scope.
      const scoped = { ...described, ...getTelemetryScope() }
      return rpc.telemetry.capture({ event, properties: sessionId ? { ...scoped, session_id: sessionId } : scoped })
    })
    .catch(() => {})
}

focusTracker.setTransitionEmitter(transition => captureTelemetry('focus_changed', { ...transition }))
