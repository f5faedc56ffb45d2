import { ArrowDownAZ, Plus, RefreshCw } from 'lucide-react'
import type { ReactNode } from 'react'

import {
  Button,
  cn,
  IconButton,
  SearchInput,
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
  Toggle,
  type ButtonProps,
} from '../../core/ui/index.ts'

interface ListToolsProps {
  search: string
  onSearch: (search: string) => void
  /** Also the accessible name of the search field. */
  placeholder: string
  /** Further filters, beside the search field. */
  filters?: ReactNode
  /** The buttons at the end. */
  children: ReactNode
}

/** The search field and the buttons above a list. */
export function ListTools({ search, onSearch, placeholder, filters, children }: ListToolsProps) {
  return (
    <div className="flex shrink-0 items-center gap-2 pb-3">
      <div className="min-w-24 flex-[0_99999_280px]">
        <ListSearch search={search} onSearch={onSearch} placeholder={placeholder} />
      </div>
      {filters}
      <div className="ml-auto flex shrink-0 items-center gap-2">{children}</div>
    </div>
  )
}

type ListSearchProps = Pick<ListToolsProps, 'search' | 'onSearch' | 'placeholder'> & { className?: string }

export function ListSearch({ search, onSearch, placeholder, className }: ListSearchProps) {
  return (
    <SearchInput
      aria-label={placeholder.replace(/\W+$/, '')}
      placeholder={placeholder}
      className={className}
      value={search}
      onChange={event => onSearch(event.target.value)}
    />
  )
}

/** Opens a dialog for a new item. In a narrow window it only has an icon. */
export function CreateButton({ label, ...props }: Omit<ButtonProps, 'children'> & { label: string }) {
  return (
    <Button variant="outline" aria-label={label} title={label} {...props}>
      <Plus />
      <span className="hidden @min-[600px]:inline">{label}</span>
    </Button>
  )
}

interface RefreshButtonProps {
  label: string
  isRefreshing: boolean
  onClick: () => void
}

export function RefreshButton({ label, isRefreshing, onClick }: RefreshButtonProps) {
  return (
    <IconButton label={label} disabled={isRefreshing} onClick={onClick}>
      <RefreshCw className={cn(isRefreshing && 'animate-spin motion-reduce:animate-none')} />
    </IconButton>
  )
}

interface ListFilterProps<T extends string> {
  label: string
  /** The first one shows everything. */
  options: { value: T; label: string }[]
  value: T
  onChange: (value: T) => void
}

export function ListFilter<T extends string>({ label, options, value, onChange }: ListFilterProps<T>) {
  return (
    <Select items={options} value={value} onValueChange={next => next !== null && onChange(next)}>
      <SelectTrigger
        aria-label={label}
        className="gap-1 px-2 data-placeholder:text-foreground @min-[600px]:gap-2 @min-[600px]:px-3"
      >
        <SelectValue />
      </SelectTrigger>
      <SelectContent align="start" alignItemWithTrigger={false}>
        {options.map(option => (
          <SelectItem key={option.value} value={option.value}>
            {option.label}
          </SelectItem>
        ))}
      </SelectContent>
    </Select>
  )
}

/** Sorts a list by name instead of its usual order. */
export function SortByName({ isOn, onChange }: { isOn: boolean; onChange: (isOn: boolean) => void }) {
  return (
    <Toggle
      variant="outline"
      aria-label="Sort A to Z"
      title="Sort A to Z"
      className="bg-control hover:bg-control-hover"
      pressed={isOn}
      onPressedChange={onChange}
    >
      <ArrowDownAZ />
      {/* Drawn by CSS, because the text of a button should be part of its accessible name. */}
      <span className="hidden before:content-['A→Z'] @min-[600px]:inline" />
    </Toggle>
  )
}
