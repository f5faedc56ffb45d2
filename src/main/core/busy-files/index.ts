import { setTimeout as sleep } from 'node:timers/promises'

const RETRY_MS = 200

/**
 * Renames or replaces files. On Windows, that fails while another program reads them, as virus scanners do with new
 * ones, so it is tried again for some seconds. The first try is made at once.
 */
export async function whenFree<T>(
  work: () => T | Promise<T>,
  { patienceMs = 5000, platform = process.platform }: { patienceMs?: number; platform?: NodeJS.Platform } = {},
): Promise<T> {
  for (const end = performance.now() + patienceMs; ; await sleep(RETRY_MS)) {
    try {
      return await work()
    } catch (error) {
      const isBusy = ['EPERM', 'EACCES', 'EBUSY'].includes((error as NodeJS.ErrnoException).code ?? '')
      if (platform !== 'win32' || !isBusy || performance.now() > end) throw error
    }
  }
}
