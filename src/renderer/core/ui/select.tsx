import { Select as BaseSelect } from '@base-ui/react/select'
import { Check, ChevronDown, ChevronUp } from 'lucide-react'

import { cn } from './cn.ts'
import { PICKER } from './input.tsx'
import type { PartProps } from './part.ts'
import { ITEM, ITEM_MARK, ITEM_NAME, LAYER, POPUP, type Placement } from './popup.ts'

export const Select = BaseSelect.Root

export function SelectValue({ className, ...props }: PartProps<typeof BaseSelect.Value>) {
  return <BaseSelect.Value data-slot="select-value" className={cn(ITEM_NAME, className)} {...props} />
}

export interface SelectTriggerProps extends PartProps<typeof BaseSelect.Trigger> {
  size?: 'default' | 'sm'
  showChevron?: boolean
}

export function SelectTrigger({
  size = 'default',
  showChevron = true,
  className,
  children,
  ...props
}: SelectTriggerProps) {
  return (
    <BaseSelect.Trigger
      data-slot="select-trigger"
      data-size={size}
      className={cn(PICKER, 'data-[size=sm]:h-7 data-[size=sm]:px-2', className)}
      {...props}
    >
      {children}
      {showChevron && (
        <BaseSelect.Icon className="-mr-1 text-foreground-passive">
          <ChevronDown />
        </BaseSelect.Icon>
      )}
    </BaseSelect.Trigger>
  )
}

export interface SelectContentProps extends PartProps<typeof BaseSelect.Popup>, Placement {
  /**
   * Opens the list with the chosen item over the trigger, without animation. Otherwise it opens beside the trigger,
   * like a menu.
   */
  alignItemWithTrigger?: boolean
}

export function SelectContent({
  side = 'bottom',
  sideOffset = 4,
  align = 'center',
  alignOffset = 0,
  alignItemWithTrigger = true,
  className,
  children,
  ...props
}: SelectContentProps) {
  return (
    <BaseSelect.Portal>
      <BaseSelect.Positioner
        side={side}
        sideOffset={sideOffset}
        align={align}
        alignOffset={alignOffset}
        alignItemWithTrigger={alignItemWithTrigger}
        className={LAYER}
      >
        <BaseSelect.Popup
          data-slot="select-content"
          data-align-trigger={alignItemWithTrigger}
          className={cn(
            POPUP,
            // The focus comes back when the list has gone, and a Tab before that would be lost.
            'data-closed:transition-none',
            'relative max-h-(--available-height) max-w-[min(var(--available-width),max(var(--anchor-width),28rem))] min-w-[max(var(--anchor-width),9rem)] overflow-x-hidden overflow-y-auto data-[align-trigger=true]:transition-none',
            className,
          )}
          {...props}
        >
          <SelectScrollUpButton />
          <BaseSelect.List className="p-1">{children}</BaseSelect.List>
          <SelectScrollDownButton />
        </BaseSelect.Popup>
      </BaseSelect.Positioner>
    </BaseSelect.Portal>
  )
}

export function SelectItem({ className, children, ...props }: PartProps<typeof BaseSelect.Item>) {
  return (
    <BaseSelect.Item data-slot="select-item" className={cn(ITEM, 'pr-8', className)} {...props}>
      <BaseSelect.ItemText className={ITEM_NAME}>{children}</BaseSelect.ItemText>
      <BaseSelect.ItemIndicator className={ITEM_MARK}>
        <Check />
      </BaseSelect.ItemIndicator>
    </BaseSelect.Item>
  )
}

const SCROLL_BUTTON = 'z-10 flex h-6 w-full items-center justify-center bg-background-2 text-foreground-passive'

export function SelectScrollUpButton({ className, ...props }: PartProps<typeof BaseSelect.ScrollUpArrow>) {
  return (
    <BaseSelect.ScrollUpArrow
      data-slot="select-scroll-up-button"
      className={cn(SCROLL_BUTTON, 'top-0', className)}
      {...props}
    >
      <ChevronUp className="size-3.5" />
    </BaseSelect.ScrollUpArrow>
  )
}

export function SelectScrollDownButton({ className, ...props }: PartProps<typeof BaseSelect.ScrollDownArrow>) {
  return (
    <BaseSelect.ScrollDownArrow
      data-slot="select-scroll-down-button"
      className={cn(SCROLL_BUTTON, 'bottom-0', className)}
      {...props}
    >
      <ChevronDown className="size-3.5" />
    </BaseSelect.ScrollDownArrow>
  )
}
