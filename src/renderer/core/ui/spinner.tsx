import type { ComponentProps } from 'react'

import { cn } from './cn.ts'

const SIZES = { sm: 'size-4', md: 'size-5', lg: 'size-6' }

export interface SpinnerProps extends ComponentProps<'svg'> {
  size?: keyof typeof SIZES
}

/** Use it beside a text that says what is loading, or give it an `aria-label`. */
export function Spinner({ size = 'md', className, ...props }: SpinnerProps) {
  const named = props['aria-label'] !== undefined
  return (
    <svg
      data-slot="spinner"
      viewBox="0 0 24 24"
      fill="none"
      stroke="currentColor"
      strokeWidth={2.5}
      strokeLinecap="round"
      role={named ? 'img' : undefined}
      aria-hidden={named ? undefined : true}
      className={cn('shrink-0 animate-spin motion-reduce:animate-none', SIZES[size], className)}
      {...props}
    >
      <circle cx="12" cy="12" r="9" opacity={0.25} />
      <path d="M12 3a9 9 0 0 1 9 9" />
    </svg>
  )
}
