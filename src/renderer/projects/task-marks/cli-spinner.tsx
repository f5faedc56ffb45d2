import { useEffect, useRef } from 'react'

import { isCalm } from '../../core/theme/index.ts'
import { cn } from '../../core/ui/index.ts'

const FRAMES_1 = '⠋ ⠙ ⠹ ⠸ ⠼ ⠴ ⠦ ⠧ ⠇ ⠏'.split(' ')
/** Moves back and forth, and pauses at both ends. */
const FRAMES_2 = '⠈ ⠉ ⠋ ⠓ ⠒ ⠐ ⠐ ⠒ ⠖ ⠦ ⠤ ⠠ ⠠ ⠤ ⠦ ⠖ ⠒ ⠐ ⠐ ⠒ ⠓ ⠋ ⠉ ⠈'.split(' ')
const FRAME_MS = 80

interface CLISpinnerProps {
  /** "1" for a working agent, "2" for an operation of the program itself. */
  variant?: '1' | '2'
  className?: string
}

/**
 * A spinner like those that agents show in a terminal. Use it beside a text that says what is going on. The frames stand
 * below each other and are moved past an opening: changing the text instead would lay out and paint the page each time.
 */
export function CLISpinner({ variant = '1', className }: CLISpinnerProps) {
  const strip = useRef<HTMLSpanElement>(null)
  const frames = variant === '1' ? FRAMES_1 : FRAMES_2
  useEffect(() => {
    if (isCalm()) return undefined
    // An animation in CSS sends an event after each round, and for each event the browser updates the page several times.
    const animation = strip.current?.animate(
      { transform: ['none', 'translateY(-100%)'] },
      { duration: frames.length * FRAME_MS, easing: `steps(${frames.length})`, iterations: Infinity },
    )
    return () => animation?.cancel()
  }, [frames])
  return (
    <span
      aria-hidden
      className={cn('h-[1em] overflow-hidden text-title leading-none text-status-working select-none', className)}
    >
      <span ref={strip} className="block whitespace-pre">
        {frames.join('\n')}
      </span>
    </span>
  )
}
