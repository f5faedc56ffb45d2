import { log } from '../../core/log/index.ts'
import { rpc } from '../../core/rpc/index.ts'

/** Whether there is data of older versions that a new person can import. */
export async function findOlderData(): Promise<boolean> {
  try {
    const { hasImportSources, portStatus, hasExistingData } = await rpc.legacyPort.checkStatus()
    return hasImportSources && portStatus === null && !hasExistingData
  } catch (error) {
    log.warn('Failed to look for data of older versions', error)
    return false
  }
}
