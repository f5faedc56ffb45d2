import type { ClassifierResult } from './classifier.ts'

const COOLDOWN_MS = 10_000
/** After more visible output than this, the same verdict is news again. */
const EDGE_RESET_THRESHOLD = 20

/** Keeps a session from telling the same thing again and again. */
export function createEmissionGuard() {
  let lastKey: string | undefined
  /** By a clock that nobody sets. */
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
    /** Milliseconds until anything may be told again. */
    cooldownLeft,
  }
}

function classificationKey(result: ClassifierResult | undefined): string | undefined {
  return result?.type === 'notification' ? `notification:${result.notificationType}` : result?.type
}
