import { useEffect, useEffectEvent, useRef } from 'react'

import type { FrontendPty } from '../../stores/pty/index.ts'
import type { PtyPaneHandle } from './pty-pane.tsx'

/**
 * Focuses the terminal of a part of the screen while `wantsFocus` is true. `pty` is null until the terminal has loaded,
 * and the container has the focus until then. `mayFocus` is asked at the last moment: when a hidden part is shown again,
 * its effects run before it is rendered with the current state.
 */
export function useTerminalFocus(
  wantsFocus: boolean,
  sessionId: string | undefined,
  pty: FrontendPty | null,
  mayFocus = () => true,
) {
  const containerRef = useRef<HTMLDivElement>(null)
  const paneRef = useRef<PtyPaneHandle>(null)
  // Changes with the session, so that a new session gets the focus too.
  const wanted = wantsFocus ? (sessionId ?? 'none') : undefined
  const isAllowed = useEffectEvent(mayFocus)
  useEffect(() => {
    if (wanted === undefined || !isAllowed()) return
    if (paneRef.current) paneRef.current.focus()
    else containerRef.current!.focus()
  }, [wanted])
  useEffect(() => {
    if (pty && document.activeElement === containerRef.current) paneRef.current?.focus()
  }, [pty])
  return { containerRef, paneRef }
}
