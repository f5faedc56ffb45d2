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
  const frames = variant === '1' ? FRAMES_1 : FRAMES_2
  return (
    <span
      aria-hidden
      className={cn('h-[1em] overflow-hidden text-title leading-none text-status-working select-none', className)}
    >
      <span
        className="block animate-frames whitespace-pre motion-reduce:animate-none"
        style={{
          animationDuration: `${frames.length * FRAME_MS}ms`,
          animationTimingFunction: `steps(${frames.length})`,
        }}
      >
        {frames.join('\n')}
      </span>
    </span>
  )
}
