/** Half a frame: long enough to get on, short enough that nobody notices the wait. */
const SLICE_MS = 8

/**
 * For long walks through folders. An asynchronous call keeps the main thread busier than the synchronous one that it
 * saves (for the status of a file some 5 µs against 3), so synchronous calls with pauses in between are quicker and
 * leave more room for others.
 */
export class TimeSlices {
  private end = performance.now() + SLICE_MS

  get isOver(): boolean {
    return performance.now() >= this.end
  }

  /** Lets everything else that is due run first. */
  async pause(): Promise<void> {
    await new Promise(resolve => setImmediate(resolve))
    this.end = performance.now() + SLICE_MS
  }
}
