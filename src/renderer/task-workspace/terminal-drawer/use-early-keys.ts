import { useEffect, useRef, type RefObject } from 'react'

import type { FrontendPty } from '../../stores/pty/index.ts'

const KEYS: Partial<Record<string, string>> = { Enter: '\r', Tab: '\t', Backspace: '\x7F' }

function readText({ key, ctrlKey, altKey, metaKey, isComposing }: KeyboardEvent): string | undefined {
  if (ctrlKey || altKey || metaKey || isComposing) return undefined
  return key.length === 1 ? key : KEYS[key]
}

/**
 * Keeps what is typed while a shell's terminal loads, and types it there once it has loaded. The container has the focus
 * until then. Not for agents: an early Enter could answer a question that nobody has read.
 */
export function useEarlyKeys(
  containerRef: RefObject<HTMLElement | null>,
  sessionId: string | undefined,
  pty: FrontendPty | null,
): void {
  const typed = useRef('')
  useEffect(() => {
    if (sessionId === undefined) return undefined
    return () => {
      typed.current = ''
    }
  }, [sessionId])
  useEffect(() => {
    const container = containerRef.current!
    if (pty) {
      if (typed.current !== '') pty.terminal.input(typed.current)
      typed.current = ''
      return undefined
    }
    const keep = (event: KeyboardEvent) => {
      const text = event.target === container ? readText(event) : undefined
      if (text === undefined) return
      event.preventDefault()
      typed.current += text
    }
    container.addEventListener('keydown', keep)
    return () => container.removeEventListener('keydown', keep)
  }, [containerRef, pty])
}
