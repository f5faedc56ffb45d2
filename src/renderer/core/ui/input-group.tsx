import type { ComponentProps, MouseEvent } from 'react'

import { Button, type ButtonProps } from './button.tsx'
import { cn } from './cn.ts'
import { FIELD, Input, type InputProps } from './input.tsx'

/** A field with icons, text or buttons inside its border. */
export function InputGroup({ className, ...props }: ComponentProps<'div'>) {
  return (
    <div
      role="group"
      data-slot="input-group"
      className={cn(
        FIELD,
        'group/input-group relative flex h-9 w-full min-w-0 items-center',
        'has-[>[data-align^=block]]:h-auto has-[>[data-align^=block]]:flex-col has-[>textarea]:h-auto',
        'has-[>[data-align=inline-end]]:[&>input]:pr-2 has-[>[data-align=inline-start]]:[&>input]:pl-2',
        'has-[[data-slot=input-group-control]:focus-visible]:border-accent has-[[data-slot=input-group-control]:focus-visible]:inset-ring has-[[data-slot=input-group-control]:focus-visible]:inset-ring-accent',
        'has-[[data-slot][aria-invalid=true]]:border-destructive has-[[data-slot][aria-invalid=true]]:inset-ring has-[[data-slot][aria-invalid=true]]:inset-ring-destructive',
        'has-[[data-slot=input-group-control][aria-invalid=true]:focus-visible]:inset-ring-2',
        className,
      )}
      {...props}
    />
  )
}

const ALIGN = {
  'inline-start': 'order-first pl-2.5 has-[>button]:pl-1.5',
  'inline-end': 'order-last pr-2.5 has-[>button]:pr-1.5',
  'block-start': 'order-first w-full justify-start px-3 pt-2',
  'block-end': 'order-last w-full justify-start px-3 pb-2',
}

/** Clicking the addon, but not one of its buttons, focuses the field. */
function focusControl(event: MouseEvent<HTMLElement>) {
  if (event.target instanceof Element && event.target.closest('button')) return
  event.currentTarget.parentElement?.querySelector<HTMLElement>('[data-slot=input-group-control]')?.focus()
}

export interface InputGroupAddonProps extends ComponentProps<'div'> {
  align?: keyof typeof ALIGN
}

export function InputGroupAddon({ align = 'inline-start', className, ...props }: InputGroupAddonProps) {
  return (
    <div
      data-slot="input-group-addon"
      data-align={align}
      className={cn(
        "flex shrink-0 cursor-text items-center gap-1 text-small text-foreground-passive select-none empty:hidden [&>svg:not([class*='size-'])]:size-3.5",
        ALIGN[align],
        className,
      )}
      onClick={focusControl}
      {...props}
    />
  )
}

const BUTTON_SIZES = {
  xs: "h-6 gap-1 px-1.5 [&_svg:not([class*='size-'])]:size-3.5",
  sm: '',
  'icon-xs': "size-6 p-0 [&_svg:not([class*='size-'])]:size-3.5",
  'icon-sm': 'size-8 p-0',
}

export type InputGroupButtonSize = keyof typeof BUTTON_SIZES

export function inputGroupButtonVariants({ size = 'xs' }: { size?: InputGroupButtonSize } = {}): string {
  return BUTTON_SIZES[size]
}

export interface InputGroupButtonProps extends Omit<ButtonProps, 'size'> {
  size?: InputGroupButtonSize
}

export function InputGroupButton({ variant = 'ghost', size = 'xs', className, ...props }: InputGroupButtonProps) {
  return (
    <Button
      type="button"
      variant={variant}
      size={size}
      className={cn('rounded-chip', inputGroupButtonVariants({ size }), className)}
      {...props}
    />
  )
}

export function InputGroupInput({ className, ...props }: InputProps) {
  return (
    <Input
      data-slot="input-group-control"
      className={cn(
        'h-full flex-1 rounded-none border-0 bg-transparent inset-ring-0 focus-visible:inset-ring-0 aria-invalid:inset-ring-0 aria-invalid:focus-visible:inset-ring-0',
        className,
      )}
      {...props}
    />
  )
}
