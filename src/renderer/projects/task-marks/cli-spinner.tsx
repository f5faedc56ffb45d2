import { useEffect, useRef } from 'react'

import { isCalm } from '../../core/theme/index.ts'
import { cn } from '../../core/ui/index.ts'

const FRAMES_1 = '⠋⠙⠹⠸⠼⠴⠦⠧⠇⠏'
/** Moves back and forth, and pauses at both ends. */
const FRAMES_2 = '⠈⠉⠋⠓⠒⠐⠐⠒⠖⠦⠤⠠⠠⠤⠦⠖⠒⠐⠐⠒⠓⠋⠉⠈'
const FRAME_MS = 80

/** All spinners share one timer, so that many working agents don't cause many timers and renderings. */
const spinners = new Set<() => void>()
let timer: ReturnType<typeof setInterval> | undefined

function turn(spinner: () => void): () => void {
  spinners.add(spinner)
  timer ??= setInterval(() => {
    for (const next of spinners) next()
  }, FRAME_MS)
  return () => {
    spinners.delete(spinner)
    if (spinners.size > 0) return
    clearInterval(timer)
    timer = undefined
  }
}

interface CLISpinnerProps {
  /** "1" for a working agent, "2" for an operation of the program itself. */
  variant?: '1' | '2'
  className?: string
}

/** A spinner like those that agents show in a terminal. Use it beside a text that says what is going on. */
export function CLISpinner({ variant = '1', className }: CLISpinnerProps) {
  const element = useRef<HTMLSpanElement>(null)
  const frames = variant === '1' ? FRAMES_1 : FRAMES_2
  useEffect(() => {
    if (isCalm()) return undefined
    let frame = 0
    return turn(() => {
      frame = (frame + 1) % frames.length
      if (element.current) element.current.textContent = frames[frame] ?? ''
    })
  }, [frames])
  return (
    <span
      ref={element}
      aria-hidden
      className={cn('text-title leading-none text-status-working select-none', className)}
    >
      {frames[0]}
    </span>
  )
}
