import type { ReactNode } from 'react'

import { cn, Toggle, type ToggleProps } from '../../core/ui/index.ts'
import { SettingCard } from './setting-card.tsx'

interface ChoiceCardProps {
  title: string
  description: string
  /** For the grid of the choices. */
  className?: string
  children: ReactNode
}

/** A setting that is chosen from a few large buttons. */
export function ChoiceCard({ title, description, className, children }: ChoiceCardProps) {
  return (
    <SettingCard>
      <div role="group" aria-label={title}>
        <div>{title}</div>
        <p className="text-small text-foreground-passive">{description}</p>
        <div className={cn('mt-3 grid gap-2', className)}>{children}</div>
      </div>
    </SettingCard>
  )
}

export function Choice({ className, ...props }: ToggleProps) {
  return (
    <Toggle
      className={cn(
        'h-auto min-w-0 gap-2 border border-border-control whitespace-normal hover:bg-hover data-pressed:border-accent data-pressed:bg-transparent data-pressed:inset-ring data-pressed:inset-ring-accent',
        className,
      )}
      {...props}
    />
  )
}
