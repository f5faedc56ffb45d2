import { afterEach, expect } from 'vitest'

// Makes each test fail that leaves a timer running. Such a timer would fire in another test, or after the page is gone.
// In the program, it would outlive its component or store.

const OUR_CODE = /\/src\/(?:renderer|shell\/page)\/(?!.*\.test\.)/
const waiting = new Map<unknown, string>()
const {
  setTimeout: startTimer,
  clearTimeout: stopTimer,
  setInterval: startInterval,
  clearInterval: stopInterval,
} = globalThis

/** The line in our own code that set the timer, or undefined if a library did. */
function placeInOurCode(): string | undefined {
  // The first lines of the stack are the message, this function, `note` and the wrapped function.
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

// The page of the window tests has no scheduler. A timer is enough here, since there are no other priorities.
globalThis.scheduler = {
  postTask: run => new Promise(resolve => startTimer(() => resolve(run()))),
  yield: () => Promise.resolve(),
}

// In a browser, cancelling an animation only rejects a promise that somebody has asked for.
Animation.prototype.cancel = () => {}

// The terminals' table of emoji is read from the start of a buffer's memory. Small buffers share theirs in Node.js.
Buffer.poolSize = 0

afterEach(() => {
  const left = [...waiting.values()]
  for (const timer of waiting.keys()) stopTimer(timer as number)
  waiting.clear()
  expect(left, 'Timers that were left running').toEqual([])
})
