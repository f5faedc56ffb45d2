import type { ClassifierResult } from './classifier.ts'

const COOLDOWN_MS = 10_000
/** After more visible chunks of output than this, the same result is reported again. */
const EDGE_RESET_THRESHOLD = 20

/** Keeps a session from reporting the same state again and again. */
export function createEmissionGuard() {
  let lastKey: string | undefined
  /** From `performance.now()`, since the system clock can be changed. */
  let lastTime = -Infinity
  let chunks = 0
  const cooldownLeft = () => Math.max(0, lastTime + COOLDOWN_MS - performance.now())
  return {
    onVisibleChunk(): void {
      chunks++
      if (chunks > EDGE_RESET_THRESHOLD) lastKey = undefined
    },
    shouldEmit(result: ClassifierResult | undefined): boolean {
      const key = classificationKey(result)
      if (key === undefined) lastKey = undefined
      if (key === undefined || key === lastKey || cooldownLeft() > 0) return false
      lastKey = key
      lastTime = performance.now()
      chunks = 0
      return true
    },
    /** Call this when the same result would mean something new. */
    forgetLast(): void {
      lastKey = undefined
    },
    /** Call this when the person has answered. What follows is news, however soon it comes. */
    endCooldown(): void {
      lastTime = -Infinity
    },
    /** Milliseconds until anything may be reported again. */
    cooldownLeft,
  }
}

function classificationKey(result: ClassifierResult | undefined): string | undefined {
  return result?.type === 'notification' ? `notification:${result.notificationType}` : result?.type
}
