import type { LucideIcon } from 'lucide-react'
import { useState, type ReactElement, type ReactNode } from 'react'

import { cn } from './cn.ts'
import {
  Combobox,
  ComboboxCollection,
  ComboboxContent,
  ComboboxEmpty,
  ComboboxGroup,
  ComboboxInput,
  ComboboxItem,
  ComboboxList,
  ComboboxTrigger,
} from './combobox.tsx'

export interface ComboboxOption {
  value: string
  label: string
  /** Shown before the label. */
  picture?: ReactNode
}

export interface ComboboxAction {
  id: string
  label: string
  icon: LucideIcon
  onClick: () => void
}

interface ActionItem extends ComboboxOption {
  action: ComboboxAction
}

interface ItemGroup {
  value: 'options' | 'actions'
  items: (ComboboxOption | ActionItem)[]
}

const isAction = (item: ComboboxOption | ActionItem): item is ActionItem => 'action' in item

export function buildGroups(options: ComboboxOption[], actions: ComboboxAction[]): ItemGroup[] {
  const actionItems = actions.map(action => ({ value: `__action__:${action.id}`, label: action.label, action }))
  return [
    { value: 'options', items: options },
    ...(actions.length > 0 ? [{ value: 'actions', items: actionItems } as const] : []),
  ]
}

interface ComboboxPopoverProps {
  trigger: ReactElement
  items: ComboboxOption[]
  /** Shown at the bottom of the list, whatever is typed. */
  actions?: ComboboxAction[]
  /** Null when nothing is chosen. If undefined, the component is uncontrolled. */
  value?: ComboboxOption | null
  defaultValue?: ComboboxOption | null
  onValueChange: (option: ComboboxOption) => void
  placeholder?: string
  /** Shown when nothing matches. */
  emptyText?: string
  className?: string
}

/** A searchable list with actions at the bottom. */
export function ComboboxPopover({
  trigger,
  items,
  actions = [],
  value,
  defaultValue = null,
  onValueChange,
  placeholder = 'Search...',
  emptyText = 'No results',
  className,
}: ComboboxPopoverProps) {
  const [own, setOwn] = useState(defaultValue)

  function choose(item: ComboboxOption | ActionItem | null): void {
    if (!item) return
    if (isAction(item)) {
      item.action.onClick()
      return
    }
    setOwn(item)
    onValueChange(item)
  }

  return (
    <Combobox
      items={buildGroups(items, actions)}
      value={value === undefined ? own : value}
      onValueChange={choose}
      isItemEqualToValue={(item, other) => item.value === other.value}
      filter={(item, query) => isAction(item) || item.label.toLowerCase().includes(query.trim().toLowerCase())}
      autoHighlight
    >
      <ComboboxTrigger render={trigger} />
      <ComboboxContent aria-label={placeholder} className={className}>
        <ComboboxInput aria-label={placeholder} placeholder={placeholder} showTrigger={false} />
        <ComboboxEmpty>{emptyText}</ComboboxEmpty>
        <ComboboxList>
          {(group: ItemGroup) => (
            <ComboboxGroup
              key={group.value}
              items={group.items}
              className={cn(
                group.value === 'actions' &&
                  'sticky -bottom-1 -mx-1 -mb-1 bg-background-2 p-1 not-first:mt-1 not-first:border-t first:-mt-1',
              )}
            >
              <ComboboxCollection>
                {(item: ComboboxOption | ActionItem) => {
                  const Icon = isAction(item) ? item.action.icon : undefined
                  return (
                    <ComboboxItem key={item.value} value={item}>
                      {Icon ? <Icon /> : 'picture' in item && item.picture}
                      <span dir="auto" className="truncate">
                        {item.label}
                      </span>
                    </ComboboxItem>
                  )
                }}
              </ComboboxCollection>
            </ComboboxGroup>
          )}
        </ComboboxList>
      </ComboboxContent>
    </Combobox>
  )
}
