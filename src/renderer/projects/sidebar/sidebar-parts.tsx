import type { ComponentProps, SyntheticEvent } from 'react'

import { cn, IconButton, withVisibleMarks, type IconButtonProps } from '../../core/ui/index.ts'
import { tagDotColor } from '../../parts/project-marks/index.ts'

/** Prevents a click in the sidebar from taking the focus away from a terminal or an editor. */
export const keepFocus = (event: SyntheticEvent) => event.preventDefault()

const ROW =
  'relative flex h-8 w-full items-center rounded-control whitespace-nowrap text-foreground-muted transition-colors select-none hover:bg-hover data-active:bg-selected data-active:text-foreground'

export function SidebarMenuButton({
  isActive,
  className,
  ...props
}: ComponentProps<'button'> & { isActive?: boolean }) {
  return (
    <button
      type="button"
      data-active={isActive || undefined}
      aria-current={isActive ? 'page' : undefined}
      className={cn(ROW, 'gap-2 px-2 focus-visible:-outline-offset-2 [&>svg]:size-4 [&>svg]:shrink-0', className)}
      onMouseDown={keepFocus}
      {...props}
    />
  )
}

/** Looks like a menu button, but can contain other buttons. */
export function SidebarMenuRow({ isActive, className, ...props }: ComponentProps<'div'> & { isActive?: boolean }) {
  return (
    <div
      data-active={isActive || undefined}
      className={cn('group/row', ROW, className)}
      onMouseDown={keepFocus}
      {...props}
    />
  )
}

interface SidebarRowNameProps extends ComponentProps<'button'> {
  isActive?: boolean
  /** Only screen readers get it, after the name, such as "waits for you". */
  state?: string
  children: string
}

/** The name of a row. Its focus ring surrounds the whole row, which handles the click. */
export function SidebarRowName({ isActive, state, className, children, ...props }: SidebarRowNameProps) {
  return (
    <button
      type="button"
      data-row-name
      dir="auto"
      // Long names are usually cut off.
      title={children}
      aria-label={state === undefined ? undefined : `${children}, ${state}`}
      aria-current={isActive ? 'page' : undefined}
      className={cn(
        'truncate text-left outline-none after:pointer-events-none after:absolute after:inset-0 after:rounded-control focus-visible:after:outline-2 focus-visible:after:-outline-offset-2 focus-visible:after:outline-accent',
        className,
      )}
      {...props}
    >
      {withVisibleMarks(children)}
    </button>
  )
}

/** A button inside a row. Clicking it neither opens nor drags the row. */
export function SidebarItemMiniButton({ onClick, className, ...props }: IconButtonProps) {
  return (
    <IconButton
      size="icon-xs"
      className={cn('[&_svg]:size-3.5', className)}
      onMouseDown={keepFocus}
      onPointerDown={event => event.stopPropagation()}
      onDoubleClick={event => event.stopPropagation()}
      onClick={event => {
        event.stopPropagation()
        onClick?.(event)
      }}
      {...props}
    />
  )
}

export function TagDot({ tag }: { tag: string }) {
  return <span aria-hidden className="size-1.5 shrink-0 rounded-full" style={{ background: tagDotColor(tag) }} />
}
