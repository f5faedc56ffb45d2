import { rpc } from '../rpc/index.ts'

let answer: Promise<string | null> | undefined

/**
 * Returns the id of the main process's analytics session, which is requested once. Null if there is none or the request
 * fails.
 */
export function getSessionId(): Promise<string | null> {
  answer ??= rpc.telemetry.getStatus().then(
    ({ status }) => status.session_id ?? null,
    () => {
      answer = undefined
      return null
    },
  )
  return answer
}
