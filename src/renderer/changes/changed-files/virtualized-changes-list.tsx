import { observer } from 'mobx-react-lite'
import { useRef } from 'react'

import type { FileChange } from '#shared/git.ts'

import { cn } from '../../core/ui/index.ts'
import { useVirtualRows } from '../../core/virtual-rows/index.ts'
import { ChangesListItem } from './changes-list-item.tsx'

const ITEM_HEIGHT = 28
const GAP = 2
const OVERSCAN_ROWS = 5

interface VirtualizedChangesListProps {
  /** The accessible name of the list. */
  label: string
  changes: readonly FileChange[]
  /** The path of the file whose diff is shown. */
  activePath?: string
  className?: string
  onSelectChange?: (change: FileChange, isByKey: boolean) => void
  onDoubleClickChange?: (change: FileChange) => void
  isSelected?: (path: string) => boolean
  /** If set, each row has a checkbox. */
  onToggleSelect?: (path: string) => void
  /** Called when the pointer is over a file, which may be opened next. */
  onPrefetch?: (change: FileChange) => void
}

/** A list of changed files that renders only the visible rows. */
export const VirtualizedChangesList = observer((props: VirtualizedChangesListProps) => {
  const { label, changes, activePath, className, isSelected, onToggleSelect } = props
  const list = useRef<HTMLDivElement>(null)
  const { virtual, stop, keyboard } = useVirtualRows({
    list,
    keys: changes.map(({ path }) => path),
    activeKey: activePath,
    rowHeight: ITEM_HEIGHT,
    gap: GAP,
    overscan: OVERSCAN_ROWS,
  })
  return (
    <div ref={list} className={cn('min-h-0 scrollbar-slim overflow-x-hidden overflow-y-auto pl-1', className)}>
      <ul aria-label={label} className="relative" style={{ height: virtual.getTotalSize() }} {...keyboard}>
        {virtual.getVirtualItems().map(({ index, start, key }) => {
          const change = changes[index]!
          // A folder has no diff.
          const isFolder = change.fileCount !== undefined
          const select = isFolder ? ({ path }: FileChange) => onToggleSelect?.(path) : props.onSelectChange
          return (
            <li
              key={key}
              data-row={key}
              className="absolute inset-x-0 top-0"
              style={{ height: ITEM_HEIGHT, translate: `0 ${start}px` }}
            >
              <ChangesListItem
                change={change}
                isSelected={isSelected?.(change.path) ?? false}
                tabIndex={index === stop ? 0 : -1}
                isActive={change.path === activePath}
                onToggleSelect={onToggleSelect}
                onClick={isByKey => select?.(change, isByKey)}
                onDoubleClick={() => isFolder || props.onDoubleClickChange?.(change)}
                onPoint={() => isFolder || props.onPrefetch?.(change)}
              />
            </li>
          )
        })}
      </ul>
    </div>
  )
})
