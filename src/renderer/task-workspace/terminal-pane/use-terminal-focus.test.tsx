import { act, cleanup, render, screen } from '@testing-library/react'
import { useImperativeHandle, useRef, useState, type Ref } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { modalStore } from '../../core/modals/index.ts'
import type { FrontendPty } from '../../stores/pty/index.ts'
import type { PtyPaneHandle } from './pty-pane.tsx'
import { useTerminalFocus } from './use-terminal-focus.ts'

function Pane({ ref }: { ref: Ref<PtyPaneHandle> }) {
  const field = useRef<HTMLInputElement>(null)
  useImperativeHandle(ref, () => ({ focus: () => field.current?.focus() }))
  return <input ref={field} aria-label="Terminal" />
}

interface PlaceProps {
  wants?: boolean
  session?: string
  visit?: number
}

function Place({ wants = true, session, visit }: PlaceProps) {
  const [pty] = useState({} as unknown as FrontendPty)
  const { containerRef, paneRef } = useTerminalFocus(wants, session, session ? pty : null, { visit })
  return (
    <div ref={containerRef} tabIndex={-1}>
      {session && <Pane ref={paneRef} />}
    </div>
  )
}

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.useRealTimers()
  cleanup()
})

const page = (place: PlaceProps) => (
  <>
    <Place {...place} />
    <input aria-label="Message" />
    <div role="dialog">
      <input aria-label="Prompt" />
    </div>
  </>
)
const focus = (name: string) => screen.getByLabelText(name).focus()
const focused = () => document.activeElement?.getAttribute('aria-label')

test('a session that begins late leaves the keyboard where the person types by then', () => {
  const { rerender } = render(page({}))
  rerender(page({ session: 'a' }))
  expect(focused()).toBe('Terminal')
  rerender(page({ visit: 1 }))
  focus('Message')
  rerender(page({ visit: 1, session: 'b' }))
  expect(focused()).toBe('Message')
  // But a click on its tab brings it there, and so does another session.
  rerender(page({ visit: 2, session: 'b' }))
  expect(focused()).toBe('Terminal')
  focus('Message')
  rerender(page({ visit: 2, session: 'c' }))
  expect(focused()).toBe('Terminal')
})

test('a terminal takes the keyboard only when the dialogs have gone, and if nothing else has it then', () => {
  for (const next of ['Terminal', 'Message']) {
    const { rerender } = render(page({ wants: false, session: 'a' }))
    act(() => modalStore.setModal('feedbackModal', {}))
    focus('Prompt')
    rerender(page({ session: 'a' }))
    vi.runAllTimers()
    expect(focused()).toBe('Prompt')
    act(modalStore.closeModal)
    // It is still fading out.
    vi.advanceTimersByTime(1000)
    expect(focused()).toBe('Prompt')
    if (next === 'Message') focus('Message')
    else (document.activeElement as HTMLElement).blur()
    vi.runAllTimers()
    expect(focused()).toBe(next)
    cleanup()
  }
})
