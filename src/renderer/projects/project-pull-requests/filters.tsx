import { ChevronDown, X } from 'lucide-react'

import {
  Button,
  cn,
  Combobox,
  ComboboxContent,
  ComboboxEmpty,
  ComboboxInput,
  ComboboxItem,
  ComboboxList,
  ComboboxTrigger,
} from '../../core/ui/index.ts'
import type { FilterItem } from './use-pr-view-state.ts'

interface FilterPopoverProps {
  label: string
  placeholder: string
  items: FilterItem[]
  selected: string[]
  onChange: (values: string[]) => void
}

/** Stays open, so that several items can be chosen. */
function FilterPopover({ label, placeholder, items, selected, onChange }: FilterPopoverProps) {
  return (
    <Combobox
      multiple
      items={items}
      value={items.filter(({ value }) => selected.includes(value))}
      onValueChange={(chosen: FilterItem[]) => {
        const values = chosen.map(({ value }) => value)
        // Keeps the order in which the items were chosen.
        onChange([
          ...selected.filter(value => values.includes(value)),
          ...values.filter(value => !selected.includes(value)),
        ])
      }}
      isItemEqualToValue={(item: FilterItem, other: FilterItem) => item.value === other.value}
      filter={(item: FilterItem, query) => item.label.toLowerCase().includes(query.toLowerCase())}
      autoHighlight
    >
      <ComboboxTrigger
        aria-label={label}
        disabled={items.length === 0}
        render={
          <Button
            variant="ghost"
            size="xs"
            className={cn('font-normal text-foreground-muted', selected.length > 0 && 'font-medium text-foreground')}
          />
        }
      >
        {label} <ChevronDown className="size-3 text-foreground-passive" />
      </ComboboxTrigger>
      <ComboboxContent aria-label={placeholder} className="w-60">
        <ComboboxInput aria-label={placeholder} placeholder={placeholder} showTrigger={false} />
        <ComboboxEmpty>No results</ComboboxEmpty>
        <ComboboxList>
          {(item: FilterItem) => (
            <ComboboxItem key={item.value} value={item}>
              <FilterMark item={item} isPerson={label !== 'Label'} />
              <span className="truncate">{item.label}</span>
            </ComboboxItem>
          )}
        </ComboboxList>
      </ComboboxContent>
    </Combobox>
  )
}

function FilterMark({ item: { avatarUrl, color }, isPerson }: { item: FilterItem; isPerson: boolean }) {
  if (avatarUrl) return <img src={avatarUrl} alt="" className="size-4 shrink-0 rounded-full bg-selected" />
  return (
    <span
      className={cn('shrink-0 rounded-full bg-border-mark', isPerson ? 'size-4' : 'size-2')}
      style={color ? { background: `#${color}` } : undefined}
    />
  )
}

interface UserFilterPopoverProps {
  label: 'Author' | 'Assignee'
  items: FilterItem[]
  selected: string | undefined
  onChange: (userId: string | undefined) => void
}

/** Selects one person. Clicking the selected person again removes the filter. */
export function UserFilterPopover({ label, items, selected, onChange }: UserFilterPopoverProps) {
  return (
    <FilterPopover
      label={label}
      placeholder={`Search ${label.toLowerCase()}…`}
      items={items}
      selected={selected === undefined ? [] : [selected]}
      onChange={values => onChange(values.at(-1))}
    />
  )
}

export function LabelFilterPopover(props: Pick<FilterPopoverProps, 'items' | 'selected' | 'onChange'>) {
  return <FilterPopover label="Label" placeholder="Search labels…" {...props} />
}

/** An active filter. */
export function FilterPill({
  item,
  isPerson = false,
  onRemove,
}: {
  item: FilterItem
  isPerson?: boolean
  onRemove: () => void
}) {
  return (
    <span className="inline-flex h-5 max-w-52 min-w-0 items-center gap-1.5 rounded-full bg-selected pr-0.5 pl-2 text-small text-foreground-muted">
      <FilterMark item={item} isPerson={isPerson} />
      <span className="truncate">{item.label}</span>
      <button
        type="button"
        aria-label={`Remove ${item.label} filter`}
        className="flex size-4 shrink-0 items-center justify-center rounded-full hover:text-foreground"
        onClick={onRemove}
      >
        <X className="size-3" />
      </button>
    </span>
  )
}
