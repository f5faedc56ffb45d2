import { Folder } from 'lucide-react'

import type { FileChange } from '#shared/git.ts'

import { Checkbox, cn } from '../../core/ui/index.ts'
import { CHANGE_KINDS, FileFolder, FileIcon, FileName, GitChangeStatusIcon } from '../../parts/files/index.ts'

interface ChangesListItemProps {
  change: FileChange
  tabIndex: number
  isSelected: boolean
  /** Whether the file's diff is shown. */
  isActive: boolean
  onToggleSelect?: (path: string) => void
  /** `isByKey` is true if the row was not clicked, but Enter or the space bar was pressed. */
  onClick: (isByKey: boolean) => void
  onDoubleClick: () => void
  onPoint: () => void
}

export function ChangesListItem({
  change: { path, status, kind, fileCount },
  tabIndex,
  isSelected,
  isActive,
  onToggleSelect,
  onClick,
  onDoubleClick,
  onPoint,
}: ChangesListItemProps) {
  const isFolder = fileCount !== undefined
  const slash = path.lastIndexOf('/', path.length - 2)
  // Only the top folder is called "./".
  const name = path === './' ? 'All files' : path.slice(slash + 1)
  const folder = slash > 0 && path.slice(0, slash)
  return (
    <div
      className={cn(
        'group/row relative flex h-full items-center gap-2 rounded-control pr-1.5 pl-2 hover:bg-hover',
        isActive && 'bg-selected hover:bg-selected',
      )}
      onPointerEnter={onPoint}
    >
      {isFolder ? (
        <Folder aria-hidden className="size-3.5 shrink-0 text-foreground-passive" />
      ) : (
        <FileIcon filename={name} />
      )}
      <button
        type="button"
        data-row-name
        tabIndex={tabIndex}
        aria-current={isActive || undefined}
        title={path}
        className="flex min-w-0 flex-1 items-baseline gap-2 text-left outline-none after:absolute after:inset-0 after:rounded-control focus-visible:after:outline-2 focus-visible:after:-outline-offset-2 focus-visible:after:outline-accent"
        onClick={({ detail }) => onClick(detail === 0)}
        onDoubleClick={onDoubleClick}
        onFocus={onPoint}
      >
        <FileName name={name} />
        {isFolder && (
          <span className="shrink-0 text-caption text-foreground-passive">{fileCount.toLocaleString('en')} files</span>
        )}
        {kind && <span className="shrink-0 text-caption text-foreground-passive">{CHANGE_KINDS[kind]}</span>}
        {folder && <FileFolder path={folder} />}
      </button>
      <span className="relative z-1 flex size-4 shrink-0 items-center justify-center">
        <GitChangeStatusIcon
          status={status}
          className={cn(
            onToggleSelect && 'transition-opacity group-focus-within/row:opacity-0 group-hover/row:opacity-0',
            isSelected && 'opacity-0',
          )}
        />
        {onToggleSelect && (
          <Checkbox
            aria-label={`Select ${name}`}
            tabIndex={tabIndex}
            checked={isSelected}
            className={cn(
              'absolute! inset-0 opacity-0 transition-opacity group-focus-within/row:opacity-100 group-hover/row:opacity-100',
              isSelected && 'opacity-100',
            )}
            onCheckedChange={() => onToggleSelect(path)}
          />
        )}
      </span>
    </div>
  )
}
