import type { EventEmitter } from '#shared/event-emitter.ts'
import { hostPreviewEventChannel } from '#shared/events.ts'

import { stripAnsi } from '../classifiers/index.ts'
import type { IPtySession } from '../pty/index.ts'
import { forgetDevServer, rememberDevServer } from './dev-servers.ts'
import { startProbe } from './port-probe.ts'

/** Enough for an address that arrives in pieces, and fast to search. */
const MAX_BUFFER = 4096
/** Leaves out what only follows the address in a sentence, as in "(http://0.0.0.0:8000/) ...". */
const URL_PATTERN =
  /https?:\/\/(?:localhost|127\.0\.0\.1|0\.0\.0\.0)(?::\d{2,5})?(?:\/(?:[^\s"'`<>]*[^\s"'`<>()[\]{}.,;:!?])?)?/
/** An address that was cut between two chunks is complete within this time. */
const REST_MS = 500

interface WatchedTerminal {
  pty: Pick<IPtySession, 'onData' | 'onExit'>
  /** The task's id, or the workspace's for a script. */
  scopeId: string
  terminalId: string
  /** Checks regularly whether the server still runs. */
  probe?: boolean
}

/** Tells the window when a program prints the address of its development server, and when that server has stopped. */
export function wireTerminalDevServerWatcher(
  { pty, scopeId: taskId, terminalId, probe = true }: WatchedTerminal,
  events: Pick<EventEmitter, 'emit'>,
): void {
  let text = ''
  let isFound = false
  let stopProbe: (() => void) | undefined
  let restTimer: NodeJS.Timeout | undefined

  const found = (address: string) => {
    isFound = true
    const url = address.replace('0.0.0.0', '127.0.0.1')
    rememberDevServer({ scopeId: taskId, terminalId, url })
    events.emit(hostPreviewEventChannel, { type: 'url', taskId, terminalId, url })
    if (probe) stopProbe = startProbe(url, gone)
  }
  const gone = () => {
    text = ''
    clearTimeout(restTimer)
    stopProbe?.()
    if (!isFound) return
    isFound = false
    forgetDevServer({ scopeId: taskId, terminalId })
    events.emit(hostPreviewEventChannel, { type: 'exit', taskId, terminalId })
  }

  pty.onExit(gone)
  pty.onData(chunk => {
    if (isFound) return
    clearTimeout(restTimer)
    text = (text + chunk).slice(-MAX_BUFFER)
    const readable = stripAnsi(text)
    const match = URL_PATTERN.exec(readable)
    if (!match) return
    const [address] = match
    const isWhole = /\s/.test(readable.slice(match.index + address.length))
    if (isWhole) found(address)
    else restTimer = setTimeout(() => found(address), REST_MS)
  })
}
