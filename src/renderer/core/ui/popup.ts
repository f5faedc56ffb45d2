/** The stacking layer of all popups. */
export const LAYER = 'isolate z-50 outline-none'

/** The style and animation of menus, popovers and pickers. */
export const POPUP = [
  'origin-(--transform-origin) rounded-panel bg-background-2 shadow-popup outline-none',
  'transition-[opacity,scale,translate] duration-(--motion-popup)',
  'data-ending-style:scale-95 data-ending-style:opacity-0 data-starting-style:scale-95 data-starting-style:opacity-0',
  'data-[side=bottom]:data-starting-style:-translate-y-2 data-[side=top]:data-starting-style:translate-y-2',
  'data-[side=left]:data-starting-style:translate-x-2 data-[side=inline-start]:data-starting-style:translate-x-2',
  'data-[side=right]:data-starting-style:-translate-x-2 data-[side=inline-end]:data-starting-style:-translate-x-2',
].join(' ')

/** The style of a row in a menu or picker. */
export const ITEM = [
  'relative flex min-h-7 items-center gap-2 rounded-chip px-2 py-1 outline-none select-none',
  'data-disabled:pointer-events-none data-disabled:opacity-50 data-highlighted:bg-selected',
  "[&_svg]:pointer-events-none [&_svg]:shrink-0 [&_svg:not([class*='size-'])]:size-3.5 [&_svg:not([class*='text-'])]:text-foreground-passive",
].join(' ')

/**
 * A name on one line, cut off with an ellipsis. The icon before it is part of the line, because text directly in a flex
 * row gets no ellipsis.
 */
export const ITEM_NAME =
  'min-w-0 flex-1 truncate text-start [&>:is(svg,img)]:mr-2 [&>:is(svg,img)]:inline-block [&>svg]:align-[-2px]'

export const ITEM_MARK = 'absolute right-2 flex items-center'

export const GROUP_LABEL = 'px-2 pt-2 pb-1 text-small text-foreground-passive'

/** Where a popup opens, with the option names of the headless library. */
export interface Placement {
  side?: 'top' | 'bottom' | 'left' | 'right' | 'inline-start' | 'inline-end'
  sideOffset?: number
  align?: 'start' | 'center' | 'end'
  alignOffset?: number
}
