import { Field as BaseField } from '@base-ui/react/field'
import type { ComponentProps } from 'react'

import { cn } from './cn.ts'
import { FIELD } from './input.tsx'
import type { PartProps } from './part.ts'

export function Label({ className, ...props }: ComponentProps<'label'>) {
  return (
    <label data-slot="label" className={cn('flex items-center gap-2 font-medium select-none', className)} {...props} />
  )
}

export interface FieldProps extends PartProps<typeof BaseField.Root> {
  /** Whether the label is beside the control or above it. */
  orientation?: 'horizontal' | 'vertical'
}

/** A control with its label, description and error. They are connected automatically, without ids. */
export function Field({ orientation = 'vertical', className, ...props }: FieldProps) {
  return (
    <BaseField.Root
      data-slot="field"
      data-orientation={orientation}
      className={cn(
        'group/field flex w-full min-w-0 flex-col gap-2 data-[orientation=horizontal]:flex-row data-[orientation=horizontal]:items-center',
        className,
      )}
      {...props}
    />
  )
}

export function FieldLabel({ className, ...props }: PartProps<typeof BaseField.Label>) {
  return (
    <BaseField.Label
      data-slot="field-label"
      className={cn('data-disabled:opacity-50', className)}
      render={<Label />}
      {...props}
    />
  )
}

/** Looks like a label, for a group without a single control to label. */
export function FieldTitle({ className, ...props }: ComponentProps<'div'>) {
  return <div data-slot="field-title" className={cn('font-medium', className)} {...props} />
}

export function FieldDescription({ className, ...props }: PartProps<typeof BaseField.Description>) {
  return (
    <BaseField.Description
      data-slot="field-description"
      className={cn('text-small text-foreground-passive [&_a]:underline [&_a]:underline-offset-3', className)}
      {...props}
    />
  )
}

export interface FieldErrorProps extends PartProps<typeof BaseField.Error> {
  /** Equal messages are shown once. */
  errors?: Array<{ message?: string } | undefined>
}

export function FieldError({ errors = [], className, children, ...props }: FieldErrorProps) {
  const messages = [...new Set(errors.flatMap(error => error?.message ?? []))]
  if (!children && messages.length === 0) return null
  return (
    <BaseField.Error
      match
      role="alert"
      data-slot="field-error"
      className={cn('text-small text-destructive', className)}
      {...props}
    >
      {children ?? messages.map(message => <p key={message}>{message}</p>)}
    </BaseField.Error>
  )
}

export function FieldGroup({ className, ...props }: ComponentProps<'div'>) {
  return <div data-slot="field-group" className={cn('flex w-full flex-col gap-5', className)} {...props} />
}

/** Groups related controls in a bordered box, with a line between them. */
export function FieldBox({ className, ...props }: ComponentProps<'div'>) {
  return (
    <div
      data-slot="field-box"
      className={cn(
        FIELD,
        'flex w-full min-w-0 flex-col overflow-hidden',
        '*:w-full *:rounded-none *:border-0 *:bg-transparent *:not-first:border-t *:not-first:border-border! *:focus-visible:inset-ring-2 *:data-[slot$=trigger]:min-h-9',
        className,
      )}
      {...props}
    />
  )
}

export function FieldSet({ className, ...props }: ComponentProps<'fieldset'>) {
  return <fieldset data-slot="field-set" className={cn('min-w-0', className)} {...props} />
}

export interface FieldLegendProps extends ComponentProps<'legend'> {
  variant?: 'legend' | 'label'
}

export function FieldLegend({ variant = 'legend', className, ...props }: FieldLegendProps) {
  return (
    <legend
      data-slot="field-legend"
      data-variant={variant}
      className={cn('mb-2 text-title font-medium data-[variant=label]:text-body', className)}
      {...props}
    />
  )
}
