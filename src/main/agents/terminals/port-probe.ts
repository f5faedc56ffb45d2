import { connect } from 'node:net'
import { setTimeout as delay } from 'node:timers/promises'

const PROBE_INTERVAL_MS = 1000
const PROBE_TIMEOUT_MS = 500
/** A server that restarts after a change is away for a moment. */
const PROBE_FAILURES_TO_CLOSE = 2

/** Calls `onClosed` once nothing listens at the address any more. The returned function ends the watch. */
export function startProbe(url: string, onClosed: () => void): () => void {
  const stop = new AbortController()
  const address = URL.parse(url)
  if (address) void probe(address, stop.signal, onClosed)
  return () => stop.abort()
}

async function probe({ hostname, port, protocol }: URL, signal: AbortSignal, onClosed: () => void): Promise<void> {
  const number = Number(port) || (protocol === 'https:' ? 443 : 80)
  for (let failures = 0; !signal.aborted;) {
    const isOpen = await isPortOpen(hostname, number)
    if (signal.aborted) return
    failures = isOpen ? 0 : failures + 1
    if (failures === PROBE_FAILURES_TO_CLOSE) {
      onClosed()
      return
    }
    await delay(PROBE_INTERVAL_MS, undefined, { signal }).catch(() => {})
  }
}

function isPortOpen(host: string, port: number): Promise<boolean> {
  return new Promise(resolve => {
    const socket = connect({ host, port, timeout: PROBE_TIMEOUT_MS })
    const answer = (isOpen: boolean) => {
      socket.destroy()
      resolve(isOpen)
    }
    socket.on('connect', () => answer(true))
    socket.on('timeout', () => answer(false))
    socket.on('error', () => answer(false))
  })
}
