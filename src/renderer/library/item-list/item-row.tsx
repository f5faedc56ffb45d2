import type { ReactNode } from 'react'

import { cn } from '../../core/ui/index.ts'

interface ItemRowProps {
  /** A control before the picture, such as a checkbox or a switch. */
  control?: ReactNode
  picture?: ReactNode
  name: string
  /** Shown beside the name. */
  badge?: ReactNode
  description?: ReactNode
  /** Shown at the end of the row, until the actions take their place. */
  marks?: ReactNode
  /** Buttons that appear while the pointer or the focus is in the row. Without marks, a narrow window always shows them. */
  actions?: ReactNode
  /** A button after them that is always visible. */
  end?: ReactNode
  /** As passed by `ItemList`. */
  tabIndex?: number
  onOpen: () => void
}

/** A row of two lines: what it is, and what it is for. A click anywhere opens it. */
export function ItemRow(props: ItemRowProps) {
  const { control, picture, name, badge, description, marks, actions, end, tabIndex, onOpen } = props
  return (
    <div className="group/row relative flex h-full items-center gap-3 rounded-control px-2 transition-colors focus-within:bg-hover hover:bg-hover">
      {control && <div className="relative z-1 flex shrink-0">{control}</div>}
      {picture}
      <div className="min-w-0 flex-1">
        <div className="flex min-w-0 items-center gap-1.5">
          <button
            type="button"
            data-row-name
            tabIndex={tabIndex}
            title={typeof description === 'string' ? description : undefined}
            className="min-w-0 truncate text-left font-medium outline-none after:absolute after:inset-0 after:rounded-control focus-visible:after:outline-2 focus-visible:after:-outline-offset-2 focus-visible:after:outline-accent"
            onClick={onOpen}
          >
            {name}
          </button>
          {badge}
        </div>
        {description && <div className="truncate text-small leading-4.5 text-foreground-passive">{description}</div>}
      </div>
      {(marks || actions) && (
        <div className="grid shrink-0 items-center justify-items-end *:[grid-area:1/1]">
          {marks && (
            <div
              className={cn(
                'flex items-center gap-1.5 transition-opacity',
                actions && 'group-focus-within/row:opacity-0 group-hover/row:opacity-0',
              )}
            >
              {marks}
            </div>
          )}
          {actions && (
            <div
              className={cn(
                'relative z-1 flex items-center transition-opacity group-focus-within/row:opacity-100 group-hover/row:opacity-100',
                marks ? 'opacity-0' : '@min-[600px]:opacity-0',
              )}
            >
              {actions}
            </div>
          )}
        </div>
      )}
      {end && <div className="relative z-1 -ml-3 flex shrink-0">{end}</div>}
    </div>
  )
}

/** The place of a row's picture. */
export function PictureTile({ size = 'sm', children }: { size?: 'sm' | 'md'; children: ReactNode }) {
  return (
    <span
      aria-hidden
      className={cn(
        'flex shrink-0 items-center justify-center overflow-hidden rounded-panel bg-hover font-medium text-foreground-muted',
        size === 'sm' ? 'size-10' : 'size-12 text-title',
      )}
    >
      {children}
    </span>
  )
}
