export class TimeoutSignal extends Error {
  override readonly name = 'TimeoutSignal'
  readonly ms: number

  constructor(ms: number) {
    super(`Operation timed out after ${ms}ms`)
    this.ms = ms
  }
}

/** Throws a `TimeoutSignal` when the promise takes longer. The work behind the promise is not stopped. */
export async function withTimeout<T>(promise: Promise<T>, ms: number): Promise<T> {
  let timer: NodeJS.Timeout | undefined
  const timeout = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new TimeoutSignal(ms)), ms)
  })
  try {
    return await Promise.race([promise, timeout])
  } finally {
    clearTimeout(timer)
  }
}
