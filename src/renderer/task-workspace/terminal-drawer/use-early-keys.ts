import { useEffect, useRef, type KeyboardEvent } from 'react'

import { readTypedKey } from '../../core/focus/index.ts'
import type { FrontendPty } from '../../stores/pty/index.ts'

/**
 * Keeps what is typed while a shell's terminal loads, and types it there once it has loaded. Not for agents: an early
 * Enter could answer a question that nobody has read.
 */
export function useEarlyKeys(sessionId: string | undefined, pty: FrontendPty | null) {
  const early = useRef('')
  useEffect(() => {
    if (sessionId === undefined) return undefined
    return () => {
      early.current = ''
    }
  }, [sessionId])
  const type = (text: string) => {
    if (pty) pty.terminal.input(text)
    else early.current += text
  }
  useEffect(() => {
    if (!pty || early.current === '') return
    pty.terminal.input(early.current)
    early.current = ''
  }, [pty])
  /** For the container, which has the focus until then. */
  const onKeyDown = (event: KeyboardEvent) => {
    const text = pty || event.target !== event.currentTarget ? undefined : readTypedKey(event.nativeEvent)
    if (text === undefined) return
    event.preventDefault()
    type(text)
  }
  return { type, onKeyDown }
}
