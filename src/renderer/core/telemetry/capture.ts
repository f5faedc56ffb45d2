import { rpc } from '../rpc/index.ts'
import { focusTracker } from './focus-tracker.ts'
import { getTelemetryScope } from './scope.ts'
import { getSessionId } from './session-id.ts'

/**
 * Tells the analytics that something happened; whether they are on is the main process's business. Returns at
 * once and never fails.
 */
export function captureTelemetry(event: string, properties: Record<string, unknown> = {}): void {
  const described = { ...focusTracker.getContext(), ...properties }
  getSessionId()
    .then(sessionId => {
      // Read late: who leaves a task in the same breath is no longer in it.
      const scoped = { ...described, ...getTelemetryScope() }
      return rpc.telemetry.capture({ event, properties: sessionId ? { ...scoped, session_id: sessionId } : scoped })
    })
    .catch(() => {})
}

focusTracker.setTransitionEmitter(transition => captureTelemetry('focus_changed', { ...transition }))
