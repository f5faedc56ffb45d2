import { rpc } from '../rpc/index.ts'

let answer: Promise<string | null> | undefined

/** The analytics session of the main process, asked for once. Null where there is none or it cannot be told. */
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
