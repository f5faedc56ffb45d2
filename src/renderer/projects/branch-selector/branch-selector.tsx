import { GitBranch, RefreshCw } from 'lucide-react'
import { useMemo, useRef, useState, type ReactElement } from 'react'

import { branchRef, refsEqual, type BranchInfo } from '#shared/git.ts'

import {
  Badge,
  cn,
  Combobox,
  ComboboxContent,
  ComboboxEmpty,
  ComboboxInput,
  ComboboxItem,
  ComboboxTrigger,
  ComboboxVirtualList,
  IconButton,
  ToggleGroup,
  ToggleGroupItem,
  type ScrollToItem,
  withVisibleMarks,
} from '../../core/ui/index.ts'
import { findBranches, getBranchLabel } from './ranking.ts'

type Tab = BranchInfo['type']

const TABS: Array<{ tab: Tab; label: string }> = [
  { tab: 'local', label: 'Local' },
  { tab: 'remote', label: 'Remote' },
]

/** The program itself uses branches with this prefix. */
const isReserved = ({ branch }: BranchInfo) => branch.startsWith('_reserve')

const isSame = (a: BranchInfo, b: BranchInfo) => refsEqual(branchRef(a), branchRef(b))

const keyOf = (branch: BranchInfo | undefined) => branch && `${branch.type}:${getBranchLabel(branch)}`

export interface BranchSelectorProps {
  /** In display order. */
  branches: readonly BranchInfo[]
  value: BranchInfo | undefined
  onValueChange: (branch: BranchInfo) => void
  remoteOnly?: boolean
  /** The element that opens the list, instead of a plain field. */
  trigger?: ReactElement
  onRefresh?: () => void
  isRefreshing?: boolean
  'aria-label'?: string
}

/** Picks a branch. Only the visible ones are rendered, because a repository can have thousands. */
export function BranchSelector({
  branches,
  value,
  onValueChange,
  remoteOnly = false,
  trigger,
  onRefresh,
  isRefreshing = false,
  'aria-label': label = 'Branch',
}: BranchSelectorProps) {
  const [query, setQuery] = useState('')
  // The chosen tab stays until another branch is picked.
  const [override, setOverride] = useState<{ tab: Tab; key: string | undefined }>()
  const search = useRef<HTMLInputElement>(null)
  const scrollTo = useRef<ScrollToItem>(null)

  const key = keyOf(value)
  const ownTab = override && override.key === key ? override.tab : (value?.type ?? 'local')
  const tab = remoteOnly ? 'remote' : ownTab
  const byTab = useMemo(() => {
    const of = (type: Tab) => branches.filter(branch => branch.type === type)
    return { local: of('local'), remote: of('remote') }
  }, [branches])
  const found = useMemo(() => findBranches(byTab[tab], query), [byTab, tab, query])

  function choose(branch: BranchInfo | null): void {
    if (branch) onValueChange(branch)
  }

  return (
    <Combobox
      items={found}
      filteredItems={found}
      virtualized
      autoHighlight
      value={value ?? null}
      onValueChange={choose}
      isItemEqualToValue={isSame}
      itemToStringLabel={getBranchLabel}
      inputValue={query}
      onInputValueChange={setQuery}
      onOpenChange={isOpen => !isOpen && setQuery('')}
      onItemHighlighted={(branch, { reason }) => {
        if (branch && reason !== 'pointer') scrollTo.current?.(found.indexOf(branch))
      }}
    >
      {trigger ? (
        <ComboboxTrigger aria-label={label} render={trigger} />
      ) : (
        <ComboboxTrigger aria-label={label} className="w-full">
          <GitBranch className="text-foreground-passive" />
          {value ? (
            withVisibleMarks(getBranchLabel(value))
          ) : (
            <span className="text-foreground-passive">Select a branch</span>
          )}
        </ComboboxTrigger>
      )}
      <ComboboxContent aria-label="Branches" className="w-72">
        {!remoteOnly && (
          <ToggleGroup
            size="sm"
            aria-label="Where the branches are"
            value={[tab]}
            onValueChange={([next = tab]) => {
              setOverride({ tab: next as Tab, key })
              search.current?.focus()
            }}
            className="mx-2 mt-2 flex *:flex-1"
          >
            {TABS.map(({ tab: type, label: name }) => {
              const count = byTab[type].length
              return (
                <ToggleGroupItem key={type} value={type} disabled={count === 0}>
                  {name} <Badge variant="secondary">{count}</Badge>
                </ToggleGroupItem>
              )
            })}
          </ToggleGroup>
        )}
        <ComboboxInput
          inputRef={search}
          aria-label="Search branches"
          placeholder="Search branches"
          showTrigger={false}
          rightAddon={
            onRefresh && (
              <IconButton label="Refresh branches" size="icon-xs" disabled={isRefreshing} onClick={onRefresh}>
                <RefreshCw className={cn(isRefreshing && 'animate-spin motion-reduce:animate-none')} />
              </IconButton>
            )
          }
        />
        <ComboboxEmpty>{branches.length === 0 ? 'no branches exist' : 'no results'}</ComboboxEmpty>
        <ComboboxVirtualList items={found} scrollTo={scrollTo}>
          {(branch, place) => (
            <ComboboxItem key={keyOf(branch)} value={branch} disabled={isReserved(branch)} {...place}>
              <span className="truncate">{withVisibleMarks(getBranchLabel(branch))}</span>
            </ComboboxItem>
          )}
        </ComboboxVirtualList>
      </ComboboxContent>
    </Combobox>
  )
}
