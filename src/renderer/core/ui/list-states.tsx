import type { ComponentProps, ReactNode } from 'react'

import { Button } from './button.tsx'
import { cn } from './cn.ts'

export interface EmptyStateProps extends Omit<ComponentProps<'div'>, 'children'> {
  /** Says what is missing. */
  label: ReactNode
  /** Says what to do about it. */
  description?: ReactNode
  action?: ReactNode
}

/** Shown instead of a list without rows, or of a page without content. */
export function EmptyState({ label, description, action, className, ...props }: EmptyStateProps) {
  return (
    <div data-slot="empty-state" className={cn('flex size-full items-center justify-center p-6', className)} {...props}>
      <div className="flex max-w-80 flex-col items-center text-center text-balance">
        <p className="font-mono text-small text-foreground-muted">{label}</p>
        {description && <p className="mt-1 text-caption wrap-anywhere text-foreground-passive">{description}</p>}
        {action && <div className="mt-5">{action}</div>}
      </div>
    </div>
  )
}

export interface FailedStateProps extends Omit<EmptyStateProps, 'action'> {
  onRetry: () => void
  /** A button beside "Try again". */
  otherAction?: ReactNode
}

/** Shows what failed to load and why, with a button to retry. */
export function FailedState({ onRetry, otherAction, ...props }: FailedStateProps) {
  return (
    <EmptyState
      role="alert"
      action={
        <div className="flex gap-2">
          <Button variant="outline" size="sm" onClick={onRetry}>
            Try again
          </Button>
          {otherAction}
        </div>
      }
      {...props}
    />
  )
}

/** Uneven, to look like the names that will appear there. */
const WIDTHS = ['w-[52%]', 'w-[70%]', 'w-[40%]', 'w-[61%]', 'w-[47%]']

export interface ListSkeletonProps extends ComponentProps<'div'> {
  rows?: number
  /** The class that sets the height of the list's rows. */
  rowClassName?: string
}

/** A placeholder for a list that is loading. It appears after 300 ms, so that fast lists do not flicker. */
export function ListSkeleton({ rows = 3, rowClassName = 'h-8', className, ...props }: ListSkeletonProps) {
  return (
    <div
      role="status"
      aria-label="Loading"
      data-slot="list-skeleton"
      className={cn('animate-late', className)}
      {...props}
    >
      {Array.from({ length: rows }, (_, row) => (
        <div key={row} className={cn('flex items-center px-2', rowClassName)}>
          <div className={cn('h-2 rounded-full bg-selected', WIDTHS[row % WIDTHS.length])} />
        </div>
      ))}
    </div>
  )
}
