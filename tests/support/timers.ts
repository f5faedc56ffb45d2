import { afterEach, expect } from 'vitest'

// A timer that outlives its test fires in another one, or where the page is gone already: in the program, it would
// outlive its component or store. Each test therefore fails that leaves one behind.

const OUR_CODE = /\/src\/(?:renderer|shell\/page)\/(?!.*\.test\.)/
const waiting = new Map<unknown, string>()
const {
  setTimeout: startTimer,
  clearTimeout: stopTimer,
  setInterval: startInterval,
  clearInterval: stopInterval,
} = globalThis

/** The place in our own code that sets the timer itself, not by way of a library. */
function placeInOurCode(): string | undefined {
  // Behind the message stand this function, `note` and the wrapped function that was called.
  const caller = new Error().stack?.split('\n')[4] ?? ''
  return OUR_CODE.test(caller) && !caller.includes('node_modules') ? caller.trim() : undefined
}

function note(timer: unknown): void {
  const place = placeInOurCode()
  if (place) waiting.set(timer, place)
}

globalThis.setTimeout = Object.assign((run: (...args: unknown[]) => void, ms?: number, ...args: unknown[]) => {
  const timer = startTimer(() => {
    waiting.delete(timer)
    run(...args)
  }, ms)
  note(timer)
  return timer
}, startTimer) as typeof setTimeout
globalThis.setInterval = ((run: () => void, ms?: number, ...args: unknown[]) => {
  const timer = startInterval(run, ms, ...args)
  note(timer)
  return timer
}) as typeof setInterval
globalThis.clearTimeout = timer => {
  waiting.delete(timer)
  stopTimer(timer)
}
globalThis.clearInterval = timer => {
  waiting.delete(timer)
  stopInterval(timer)
}

// The page of the window tests lacks it. There is nothing that could come first.
globalThis.scheduler = {
  postTask: run => new Promise(resolve => startTimer(() => resolve(run()))),
  yield: () => Promise.resolve(),
}

afterEach(() => {
  const left = [...waiting.values()]
  for (const timer of waiting.keys()) stopTimer(timer as number)
  waiting.clear()
  expect(left, 'Timers that were left running').toEqual([])
})
