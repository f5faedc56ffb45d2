/** Half a frame: long enough to get on, short enough that nobody notices the wait. */
const SLICE_MS = 8

/**
 * For long walks through folders. Asynchronous calls use more time of the main thread than synchronous ones (some 5 µs
 * against 3 for the status of a file). So synchronous calls with pauses in between are faster, and block others less.
 */
export class TimeSlices {
  private end = performance.now() + SLICE_MS

  get isOver(): boolean {
    return performance.now() >= this.end
  }

  /** Lets all other pending work run first. */
  async pause(): Promise<void> {
    await new Promise(resolve => setImmediate(resolve))
    this.end = performance.now() + SLICE_MS
  }
}
