import { Autocomplete } from '@base-ui/react/autocomplete'
import { keepPreviousData, useQuery } from '@tanstack/react-query'
import { useVirtualizer } from '@tanstack/react-virtual'
import { FolderOpen, GitBranch, MessageCircle, Search, Zap, type LucideIcon } from 'lucide-react'
import { observer } from 'mobx-react-lite'
import { memo, useCallback, useDeferredValue, useMemo, useRef, useState } from 'react'

import type { SearchResult } from '#shared/search.ts'

import { commandRegistry } from '../../core/commands/index.ts'
import type { ModalProps } from '../../core/modals/index.ts'
import { navigation } from '../../core/navigation/index.ts'
import { rpc } from '../../core/rpc/index.ts'
import { useHotkeys } from '../../core/shortcuts/index.ts'
import {
  DialogTitle,
  EmptyState,
  HotkeyKeys,
  Kbd,
  KbdGroup,
  useEnterPick,
  withVisibleMarks,
} from '../../core/ui/index.ts'
import { getProjectManagerStore, getProjectStore, getTaskView } from '../../stores/app-state/index.ts'
import { applyContextAffinity, bestFirst, matching, rrf } from './ranking.ts'

interface Action {
  kind: 'action'
  id: string
  title: string
  hotkey: string | null
  execute: () => void
}
type Item = Action | SearchResult

const KIND_ICON: Record<Item['kind'], LucideIcon> = {
  action: Zap,
  task: GitBranch,
  project: FolderOpen,
  conversation: MessageCircle,
}

/** Opens a search result. Returns false when the result lacks the ids that this needs. */
function openResult({ kind, id, projectId, taskId }: SearchResult): boolean {
  if (kind === 'project') navigation.navigate('project', { projectId: id })
  else if (!projectId) return false
  else if (kind === 'task') navigation.navigate('task', { projectId, taskId: id })
  else if (!taskId) return false
  else {
    const taskView = getTaskView(projectId, taskId)
    taskView?.tabManager.openConversation(id)
    navigation.navigate('task', { projectId, taskId })
    taskView?.visit('main')
  }
  return true
}

/** The enabled commands as items of the palette. */
function useActions(): Action[] {
  const commands = commandRegistry.activeCommands
  const getHotkey = useHotkeys()
  return useMemo(
    () =>
      commands
        .filter(({ enabled }) => enabled !== false)
        .map(({ id, label, shortcutKey, execute }) => ({
          kind: 'action',
          id,
          title: label,
          hotkey: shortcutKey ? getHotkey(shortcutKey) : null,
          execute,
        })),
    [commands, getHotkey],
  )
}

interface Found {
  results: SearchResult[]
  /** True while the results still belong to an earlier text. They stay visible so that the list does not jump. */
  isOld: boolean
}

const NO_RESULTS: SearchResult[] = []

/** Searches the index for the text. */
function useResults(query: string, context: { projectId?: string; taskId?: string }): Found {
  const { data, isPending, isPlaceholderData } = useQuery({
    queryKey: ['commandPalette', query, context],
    queryFn: () => rpc.search.commandPalette({ query, context }),
    placeholderData: keepPreviousData,
  })
  return { results: data ?? NO_RESULTS, isOld: isPending || isPlaceholderData }
}

const GROUPS: [Item['kind'], string][] = [
  ['action', 'Actions'],
  ['task', 'Tasks'],
  ['project', 'Projects'],
  ['conversation', 'Conversations'],
]

/** A row of the list: an item, or the name of the group that follows. */
type Row = string | Item

function groupRows(items: Item[], hasTask: boolean): Row[] {
  return GROUPS.flatMap(([kind, label]) => {
    const members = kind === 'conversation' && !hasTask ? [] : items.filter(item => item.kind === kind)
    return members.length === 0 ? [] : [label, ...members]
  })
}

const isItem = (row: Row | undefined): row is Item => typeof row === 'object'

/** The height of `h-8`. */
const ROW_PX = 32

interface PaletteItemProps {
  item: Item
  index: number
  count: number
  /** Distance from the top of the list, in pixels. */
  start: number
  onSelect: (item: Item) => void
}

/** Memoised, because typing in the text field does not change the rows. */
const PaletteItem = memo(({ item, index, count, start, onSelect }: PaletteItemProps) => {
  const Icon = KIND_ICON[item.kind]
  return (
    <Autocomplete.Item
      value={item}
      index={index}
      aria-posinset={index + 1}
      aria-setsize={count}
      style={{ translate: `0 ${start}px` }}
      className="absolute inset-x-0 top-0 flex h-8 items-center gap-2 rounded-control px-2 text-foreground-muted select-none data-highlighted:bg-selected data-highlighted:text-foreground"
      onClick={() => onSelect(item)}
    >
      <Icon className="size-3.5 shrink-0 text-foreground-passive" />
      <span dir="auto" className="min-w-0 flex-1 truncate text-left">
        {withVisibleMarks(item.title)}
      </span>
      {item.kind === 'task' && item.projectId && (
        <span dir="auto" className="max-w-40 shrink-0 truncate text-small text-foreground-passive">
          {withVisibleMarks(getProjectStore(item.projectId)?.name ?? '')}
        </span>
      )}
      {item.kind === 'action' && item.hotkey && <HotkeyKeys hotkey={item.hotkey} />}
    </Autocomplete.Item>
  )
})

export const CommandPaletteModal = observer(({ projectId, taskId, onClose }: ModalProps<'commandPaletteModal'>) => {
  const [text, setText] = useState('')
  const actions = useActions()
  // Deferred, so that typing never waits for the search.
  const searched = useDeferredValue(text)
  const { results, isOld } = useResults(searched, { projectId, taskId })
  const isBehind = isOld || searched !== text
  const ranked = useMemo(() => {
    const meant = matching(actions, text)
    return bestFirst(rrf<Item>([applyContextAffinity(results, { projectId }), meant]), text)
  }, [results, actions, text, projectId])
  const isBlank = text === ''
  const rows = useMemo<Row[]>(
    () => (isBlank ? groupRows(ranked, taskId !== undefined) : ranked),
    [isBlank, ranked, taskId],
  )
  const items = useMemo(() => (isBlank ? rows.filter(isItem) : ranked), [isBlank, rows, ranked])

  const list = useRef<HTMLDivElement>(null)
  const virtual = useVirtualizer({
    count: rows.length,
    getScrollElement: () => list.current,
    estimateSize: () => ROW_PX,
    // A group's name has its own padding.
    paddingStart: isBlank ? 0 : 8,
    paddingEnd: 8,
    scrollPaddingStart: 8,
    scrollPaddingEnd: 8,
    overscan: 4,
  })

  const choose = useCallback(
    (item: Item) => {
      if (item.kind === 'action') {
        onClose()
        item.execute()
      } else if (openResult(item)) onClose()
    },
    [onClose],
  )

  const enter = useEnterPick({ items, isBehind, pick: choose, leadsOn: true })

  return (
    <Autocomplete.Root
      inline
      open
      virtualized
      mode="none"
      autoHighlight="always"
      keepHighlight
      items={items}
      filteredItems={items}
      itemToStringValue={item => item.title}
      value={text}
      onValueChange={(value, { reason }) => {
        if (reason === 'item-press') return
        setText(value)
        enter.onType()
      }}
      onItemHighlighted={(item, details) => {
        enter.onItemHighlighted(item, details)
        if (item && details.reason !== 'pointer') virtual.scrollToIndex(rows.indexOf(item))
      }}
    >
      <DialogTitle className="sr-only">Command palette</DialogTitle>
      <div className="flex h-12 shrink-0 items-center gap-2 border-b px-4">
        <Search className="size-4 shrink-0 text-foreground-passive" />
        <Autocomplete.Input
          data-autofocus
          aria-label="Search"
          placeholder="Search tasks, projects, actions…"
          onKeyDown={enter.onKeyDown}
          className="min-w-0 flex-1 bg-transparent text-title outline-none"
        />
      </div>
      <div ref={list} className="flex h-96 [scrollbar-width:none] flex-col overflow-y-auto px-2">
        {items.length === 0 && !isBlank && <EmptyState label={`No results for “${text}”`} />}
        <Autocomplete.List
          className="relative shrink-0"
          style={{ height: items.length === 0 ? 0 : virtual.getTotalSize() }}
        >
          {virtual.getVirtualItems().map(({ index, start }) => {
            const row = rows[index]
            return isItem(row) ? (
              <PaletteItem
                key={`${row.kind}:${row.id}`}
                item={row}
                index={isBlank ? items.indexOf(row) : index}
                count={items.length}
                start={start}
                onSelect={choose}
              />
            ) : (
              <div
                key={row}
                role="presentation"
                style={{ translate: `0 ${start}px` }}
                className="absolute inset-x-0 top-0 flex h-8 items-end px-2 pb-1 text-small text-foreground-passive"
              >
                {row}
              </div>
            )
          })}
        </Autocomplete.List>
        {isBlank && getProjectManagerStore().projects.size === 0 && (
          <EmptyState
            className="h-auto flex-1"
            label="No projects yet"
            description="Add one: it is found here, with its tasks and conversations."
          />
        )}
      </div>
      <PaletteFooter />
    </Autocomplete.Root>
  )
})

function PaletteFooter() {
  return (
    <footer className="flex shrink-0 items-center gap-2 border-t bg-hover px-4 py-2 text-small text-foreground-muted">
      <KbdGroup>
        <Kbd>↑</Kbd>
        <Kbd>↓</Kbd>
      </KbdGroup>
      Navigate
      <Kbd className="ml-2">↵</Kbd>
      Select
      <Kbd className="ml-2">Esc</Kbd>
      Close
    </footer>
  )
}
