import type { ReactNode } from 'react'

import { cn } from '../../core/ui/index.ts'

interface ItemRowProps {
  /** A control before the picture, such as a checkbox or a switch. */
  control?: ReactNode
  picture?: ReactNode
  name: ReactNode
  /** Draws the name as that of something that is switched off. */
  isOff?: boolean
  /** Shown beside the name. */
  badge?: ReactNode
  description?: ReactNode
  /** Shown while the pointer rests on the row. By default the description, if it is a text. */
  hint?: string
  /** Shown at the end of the row, until the actions take their place. */
  marks?: ReactNode
  /** Buttons that appear while the pointer or the focus is in the row. Without marks, a narrow window always shows them. */
  actions?: ReactNode
  /** A button after them that is always visible. */
  end?: ReactNode
  /** As passed by `ItemList`. */
  tabIndex?: number
  /** Called for a click anywhere in the row. Without it, the row only shows something. */
  onOpen?: () => void
  /** Called for the Space key while the name has the focus, such as to operate the row's switch. */
  onSpace?: () => void
}

/** A row of two lines: what it is, and what it is for. */
export function ItemRow(props: ItemRowProps) {
  const {
    control,
    picture,
    name,
    isOff = false,
    badge,
    description,
    hint = typeof description === 'string' ? description : undefined,
    marks,
    actions,
    end,
    tabIndex,
    onOpen,
    onSpace,
  } = props
  const Name = onOpen ? 'button' : 'span'
  return (
    <div className="group/row relative flex h-full items-center gap-3 rounded-control px-2 transition-colors focus-within:bg-hover hover:bg-hover">
      {control && <div className="relative z-1 flex shrink-0">{control}</div>}
      {picture}
      <div className="min-w-0 flex-1">
        <div className="flex min-w-0 items-center gap-1.5">
          <Name
            type={onOpen && 'button'}
            data-row-name
            tabIndex={tabIndex}
            title={hint}
            className={cn(
              'min-w-0 truncate text-left outline-none after:absolute after:inset-0 after:rounded-control focus-visible:after:outline-2 focus-visible:after:-outline-offset-2 focus-visible:after:outline-accent',
              onOpen ? 'font-medium' : 'after:pointer-events-none',
              isOff && 'font-normal text-foreground-muted',
            )}
            onClick={onOpen}
            onKeyDown={event => {
              if (event.key !== ' ' || !onSpace) return
              // Otherwise it would also open the row.
              event.preventDefault()
              onSpace()
            }}
          >
            {name}
          </Name>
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
                marks ? 'opacity-0' : '@min-[600px]:opacity-0 finger:opacity-100',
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

const TILE_SIZES = { xs: 'size-8', sm: 'size-10', md: 'size-12 text-title' }

interface PictureTileProps {
  size?: keyof typeof TILE_SIZES
  /** The accessible name, if the picture says something that the row's texts do not. */
  label?: string
  className?: string
  children: ReactNode
}

/** The place of a row's picture. */
export function PictureTile({ size = 'sm', label, className, children }: PictureTileProps) {
  return (
    <span
      role={label && 'img'}
      aria-label={label}
      aria-hidden={!label}
      title={label}
      className={cn(
        'flex shrink-0 items-center justify-center overflow-hidden rounded-panel bg-hover font-medium text-foreground-muted',
        TILE_SIZES[size],
        className,
      )}
    >
      {children}
    </span>
  )
}
