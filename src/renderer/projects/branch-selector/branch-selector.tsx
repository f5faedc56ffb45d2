import { GitBranch, RefreshCw } from 'lucide-react'
import { useMemo, useRef, useState, type ReactElement } from 'react'

import type { BranchInfo } from '#shared/git.ts'

import {
  Badge,
  cn,
  Combobox,
  ComboboxContent,
  ComboboxEmpty,
  ComboboxInput,
  ComboboxItem,
  ComboboxList,
  ComboboxTrigger,
  IconButton,
  ToggleGroup,
  ToggleGroupItem,
} from '../../core/ui/index.ts'
import { branchKey, getBranchLabel, normalizeQuery, prioritizeExactBranchMatches } from './branch-options.ts'

interface BranchSelectorProps {
  /** In the order in which they are shown. */
  branches: readonly BranchInfo[]
  value?: BranchInfo
  onValueChange: (branch: BranchInfo) => void
  remoteOnly?: boolean
  /** Opens the list in the place of the default field. */
  trigger?: ReactElement
  onRefresh?: () => void
  isRefreshing?: boolean
}

/** Branches that the program has made ahead for tasks to come. */
const isReserved = ({ branch }: BranchInfo) => branch.startsWith('_reserve')

/** A repository can have thousands of branches. Those further down are found by typing. */
const MAX_SHOWN = 300

/** Picks one of many branches, by a few letters of its name. */
export function BranchSelector({
  branches,
  value,
  onValueChange,
  remoteOnly = false,
  trigger,
  onRefresh,
  isRefreshing = false,
}: BranchSelectorProps) {
  const [query, setQuery] = useState('')
  /** The tab that was pressed, until another branch is chosen. */
  const [pressed, setPressed] = useState<{ tab: BranchInfo['type']; valueKey: string }>()
  const input = useRef<HTMLInputElement>(null)
  const valueKey = branchKey(value)
  const ownTab = pressed?.valueKey === valueKey ? pressed.tab : (value?.type ?? 'local')
  const tab = remoteOnly ? 'remote' : ownTab

  const counts = useMemo(() => {
    const local = branches.filter(({ type }) => type === 'local').length
    return { local, remote: branches.length - local }
  }, [branches])
  const shown = useMemo(
    () =>
      prioritizeExactBranchMatches(
        branches.filter(({ type }) => type === tab),
        query,
      ),
    [branches, tab, query],
  )

  return (
    <Combobox
      items={shown}
      value={value ?? null}
      onValueChange={branch => branch && onValueChange(branch)}
      isItemEqualToValue={(a, b) => branchKey(a) === branchKey(b)}
      itemToStringLabel={getBranchLabel}
      filter={(branch, text) => getBranchLabel(branch).toLocaleLowerCase().includes(normalizeQuery(text))}
      inputValue={query}
      onInputValueChange={setQuery}
      onOpenChange={isOpen => !isOpen && setQuery('')}
      limit={MAX_SHOWN}
      autoHighlight
    >
      {trigger ? (
        <ComboboxTrigger render={trigger} />
      ) : (
        <ComboboxTrigger className="w-full">
          <GitBranch />
          {value ? getBranchLabel(value) : <span className="text-foreground-passive">Select a branch</span>}
        </ComboboxTrigger>
      )}
      <ComboboxContent aria-label="Branches">
        {!remoteOnly && (
          <div className="p-1 pb-0">
            <ToggleGroup
              aria-label="Where"
              size="sm"
              value={[tab]}
              onValueChange={([next]) => {
                if (next) setPressed({ tab: next as BranchInfo['type'], valueKey })
                input.current?.focus()
              }}
              className="flex w-full *:flex-1"
            >
              <ToggleGroupItem value="local" disabled={counts.local === 0}>
                Local <Badge variant="secondary">{counts.local}</Badge>
              </ToggleGroupItem>
              <ToggleGroupItem value="remote" disabled={counts.remote === 0}>
                Remote <Badge variant="secondary">{counts.remote}</Badge>
              </ToggleGroupItem>
            </ToggleGroup>
          </div>
        )}
        <ComboboxInput
          inputRef={input}
          aria-label="Search branches"
          placeholder="Search branches"
          showTrigger={false}
          rightAddon={
            onRefresh && (
              <IconButton label="Refresh branches" size="icon-xs" disabled={isRefreshing} onClick={onRefresh}>
                <RefreshCw className={cn(isRefreshing && 'animate-spin')} />
              </IconButton>
            )
          }
        />
        <ComboboxEmpty>{branches.length === 0 ? 'no branches exist' : 'no results'}</ComboboxEmpty>
        <ComboboxList>
          {(branch: BranchInfo) => (
            <ComboboxItem key={branchKey(branch)} value={branch} disabled={isReserved(branch)}>
              <span className="truncate">{getBranchLabel(branch)}</span>
            </ComboboxItem>
          )}
        </ComboboxList>
      </ComboboxContent>
    </Combobox>
  )
}
