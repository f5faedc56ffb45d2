import { Menu } from '@base-ui/react/menu'
import { Check, ChevronRight } from 'lucide-react'
import { Children, type ComponentProps, type ReactNode } from 'react'

import { cn } from './cn.ts'
import type { PartProps } from './part.ts'
import { GROUP_LABEL, ITEM, ITEM_MARK, LAYER, POPUP, type Placement } from './popup.ts'
import { useQuickReturn } from './use-quick-return.ts'

/** A menu that is higher than the window scrolls. */
export const MENU = cn(POPUP, 'max-h-(--available-height) overflow-x-hidden overflow-y-auto p-1')

const MENU_ITEM = cn(
  ITEM,
  "data-inset:pl-8 data-[variant=destructive]:text-destructive data-[variant=destructive]:data-highlighted:bg-destructive-soft data-[variant=destructive]:[&_svg:not([class*='text-'])]:text-destructive",
)

/** Only the row under the pointer is highlighted; the chosen one has a check mark. */
const CHECKABLE = cn(ITEM, 'pr-8')

interface MenuItemOptions {
  variant?: 'default' | 'destructive'
  /** Aligns the text with that of items that have an icon. */
  inset?: boolean
}

export function DropdownMenu({ onOpenChange, ...props }: ComponentProps<typeof Menu.Root>) {
  return <Menu.Root {...props} onOpenChange={useQuickReturn(onOpenChange, 'trigger')} />
}

export function DropdownMenuTrigger(props: PartProps<typeof Menu.Trigger>) {
  return <Menu.Trigger data-slot="dropdown-menu-trigger" {...props} />
}

export function DropdownMenuGroup(props: PartProps<typeof Menu.Group>) {
  return <Menu.Group data-slot="dropdown-menu-group" {...props} />
}

export function DropdownMenuContent({
  side = 'bottom',
  sideOffset = 4,
  align = 'start',
  alignOffset = 0,
  className,
  ...props
}: PartProps<typeof Menu.Popup> & Placement) {
  return (
    <Menu.Portal>
      <Menu.Positioner side={side} sideOffset={sideOffset} align={align} alignOffset={alignOffset} className={LAYER}>
        <Menu.Popup
          data-slot="dropdown-menu-content"
          className={cn(MENU, 'w-(--anchor-width) min-w-32', className)}
          {...props}
        />
      </Menu.Positioner>
    </Menu.Portal>
  )
}

export function DropdownMenuLabel({ inset, className, ...props }: PartProps<typeof Menu.GroupLabel> & MenuItemOptions) {
  return (
    <Menu.GroupLabel
      data-slot="dropdown-menu-label"
      data-inset={inset || undefined}
      className={cn(GROUP_LABEL, 'data-inset:pl-8', className)}
      {...props}
    />
  )
}

/**
 * Typing a letter moves to the item whose text begins with it. The space between icon and text must not be part of that
 * text.
 */
function typedLabel(children: ReactNode): string | undefined {
  const texts = Children.toArray(children).filter(child => typeof child === 'string')
  return texts.join('').trim() || undefined
}

export function DropdownMenuItem({
  variant = 'default',
  inset,
  className,
  ...props
}: PartProps<typeof Menu.Item> & MenuItemOptions) {
  return (
    <Menu.Item
      data-slot="dropdown-menu-item"
      label={typedLabel(props.children)}
      data-variant={variant}
      data-inset={inset || undefined}
      className={cn(MENU_ITEM, className)}
      {...props}
    />
  )
}

export function DropdownMenuSub(props: ComponentProps<typeof Menu.SubmenuRoot>) {
  return <Menu.SubmenuRoot {...props} />
}

export function DropdownMenuSubTrigger({
  inset,
  className,
  children,
  ...props
}: PartProps<typeof Menu.SubmenuTrigger> & { inset?: boolean }) {
  return (
    <Menu.SubmenuTrigger
      data-slot="dropdown-menu-sub-trigger"
      label={typedLabel(children)}
      data-inset={inset || undefined}
      className={cn(MENU_ITEM, 'data-popup-open:bg-selected', className)}
      {...props}
    >
      {children}
      <ChevronRight className="ml-auto" />
    </Menu.SubmenuTrigger>
  )
}

export function DropdownMenuSubContent({ className, ...props }: ComponentProps<typeof DropdownMenuContent>) {
  return (
    <DropdownMenuContent
      data-slot="dropdown-menu-sub-content"
      side="right"
      sideOffset={0}
      align="start"
      alignOffset={-3}
      className={cn('w-auto min-w-24', className)}
      {...props}
    />
  )
}

export function DropdownMenuCheckboxItem({
  inset,
  className,
  children,
  ...props
}: PartProps<typeof Menu.CheckboxItem> & { inset?: boolean }) {
  return (
    <Menu.CheckboxItem
      data-slot="dropdown-menu-checkbox-item"
      label={typedLabel(children)}
      data-inset={inset || undefined}
      className={cn(CHECKABLE, 'data-inset:pl-8', className)}
      {...props}
    >
      {children}
      <Menu.CheckboxItemIndicator data-slot="dropdown-menu-checkbox-item-indicator" className={ITEM_MARK}>
        <Check />
      </Menu.CheckboxItemIndicator>
    </Menu.CheckboxItem>
  )
}

export function DropdownMenuRadioGroup(props: PartProps<typeof Menu.RadioGroup>) {
  return <Menu.RadioGroup data-slot="dropdown-menu-radio-group" {...props} />
}

export function DropdownMenuRadioItem({
  inset,
  className,
  children,
  ...props
}: PartProps<typeof Menu.RadioItem> & { inset?: boolean }) {
  return (
    <Menu.RadioItem
      data-slot="dropdown-menu-radio-item"
      label={typedLabel(children)}
      data-inset={inset || undefined}
      className={cn(CHECKABLE, 'data-inset:pl-8', className)}
      {...props}
    >
      {children}
      <Menu.RadioItemIndicator data-slot="dropdown-menu-radio-item-indicator" className={ITEM_MARK}>
        <Check />
      </Menu.RadioItemIndicator>
    </Menu.RadioItem>
  )
}

export function DropdownMenuSeparator({ className, ...props }: PartProps<typeof Menu.Separator>) {
  return (
    <Menu.Separator
      data-slot="dropdown-menu-separator"
      className={cn('-mx-1 my-1 h-px bg-border', className)}
      {...props}
    />
  )
}
