import type { ComponentProps, ReactNode } from 'react'

import { cn } from './cn.ts'
import { Field, FieldDescription, FieldLabel } from './field.tsx'

/** Floats over the bottom of the list, in the nearest positioned container. */
export function ListPopoverCard({ className, ...props }: ComponentProps<'div'>) {
  return (
    <div data-slot="list-popover-card" className="absolute inset-x-6 bottom-4">
      <div
        className={cn(
          'flex min-h-10 items-center gap-2 rounded-panel bg-background-2 px-3 py-1.5 text-small shadow-popup',
          className,
        )}
        {...props}
      />
    </div>
  )
}

export interface SyncStatusCardProps {
  icon: ReactNode
  label?: ReactNode
  content: ReactNode
  actions?: ReactNode
  className?: string
}

export function SyncStatusCard({ icon, label, content, actions, className }: SyncStatusCardProps) {
  return (
    <ListPopoverCard className={className}>
      {icon}
      {label && <span className="shrink-0 text-foreground-muted">{label}</span>}
      <span className="min-w-0 flex-1 truncate text-foreground-passive">{content}</span>
      {actions && <span className="flex shrink-0 items-center gap-1">{actions}</span>}
    </ListPopoverCard>
  )
}

export interface SettingRowProps {
  title: ReactNode
  /** Shown after the title. Unlike the title, it may have a button. */
  info?: ReactNode
  description?: ReactNode
  control: ReactNode
  /** For a text field that takes most of the row. */
  wide?: boolean
}

/** A row with a control and its title. Clicking the title activates the control. */
export function SettingRow({ title, info, description, control, wide = false }: SettingRowProps) {
  return (
    <Field
      data-slot="setting-row"
      className={cn(
        'flex-row flex-wrap items-center gap-x-4 gap-y-2',
        wide ? 'items-start gap-x-8' : 'has-[[role=switch]]:flex-nowrap',
      )}
    >
      <div className={cn('min-w-0 flex-[1_1_256px]', wide && 'pt-1.5')}>
        <div className="flex items-center gap-1">
          <FieldLabel className="block min-w-0 font-normal">{title}</FieldLabel>
          {info}
        </div>
        {description && <FieldDescription className="wrap-break-word">{description}</FieldDescription>}
      </div>
      <div className={wide ? 'min-w-0 flex-[1.7_1_320px]' : 'flex shrink-0 items-center gap-1'}>{control}</div>
    </Field>
  )
}
