import type { Client } from 'ssh2'

/** How often a host is asked whether it is still there, and how long it may take to answer. */
export const ASK_EVERY_MS = 10_000

/**
 * Reports when a host is late with an answer, and when it answers again. A command that runs for long does not matter
 * here. The connection itself only counts as lost after minutes, since a short interruption can end.
 */
export function watchSilence(client: Client, askEveryMs: number, onChange: (isSilent: boolean) => void): void {
  let isSilent = false
  let timer: NodeJS.Timeout
  const wait = (then: () => void) => {
    clearTimeout(timer)
    timer = setTimeout(then, askEveryMs).unref()
  }
  const change = (value: boolean) => {
    if (isSilent === value) return
    isSilent = value
    onChange(value)
  }
  const ask = () => {
    wait(() => change(true))
    try {
      // Every host answers this request, if only with an error.
      client.unforwardIn('', 0, () => {
        if (!isOver) wait(ask)
        change(false)
      })
    } catch {
      // The connection is ending, which is reported elsewhere.
      clearTimeout(timer)
    }
  }
  let isOver = false
  client.once('close', () => {
    isOver = true
    clearTimeout(timer)
  })
  wait(ask)
}
