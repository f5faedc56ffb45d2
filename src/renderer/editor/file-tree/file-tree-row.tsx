import { ChevronRight, Folder, FolderOpen } from 'lucide-react'
import { observer } from 'mobx-react-lite'
import { useRef, type DragEvent, type ReactNode } from 'react'

import { cn, withVisibleMarks } from '../../core/ui/index.ts'
import { FileIcon, GitChangeStatusIcon } from '../../parts/files/index.ts'
import { RenameField } from '../../parts/rename-field/index.tsx'
import type { FileNode } from '../../stores/files/index.ts'
import type { FileTreeView } from './file-tree-view.ts'
import type { PendingNewItem } from './tree-rows.ts'

const DRAG_TYPE = 'application/x-tolvan-path'

const NAME_LOOKS: Partial<Record<string, string>> = {
  added: 'text-diff-added',
  modified: 'text-diff-modified',
  deleted: 'text-diff-deleted line-through',
  renamed: 'text-diff-renamed',
}

const indent = (depth: number) => ({ paddingLeft: depth * 12 + 4 })

const ROW = 'flex size-full items-center gap-1.5 rounded-control pr-1.5 text-foreground-muted'

/** Whether a row of the tree is being dragged. Files that are dragged in from other programs are ignored. */
export function isTreeDrag(event: DragEvent): boolean {
  return event.dataTransfer.types.includes(DRAG_TYPE)
}

export function NodeIcon({
  node,
  isExpanded = false,
}: {
  node: Pick<FileNode, 'name' | 'type'>
  isExpanded?: boolean
}) {
  if (node.type === 'file') {
    return (
      <span className="flex w-3.5 shrink-0 justify-center">
        <FileIcon filename={node.name} size={12} />
      </span>
    )
  }
  const Icon = isExpanded ? FolderOpen : Folder
  return <Icon aria-hidden className="size-3.5 shrink-0 text-foreground-passive" />
}

interface FileTreeRowProps {
  view: FileTreeView
  node: FileNode
  tabIndex: number
}

export const FileTreeRow = observer(({ view, node, tabIndex }: FileTreeRowProps) => {
  const row = useRef<HTMLDivElement>(null)
  const { path, name, type, depth, isHidden } = node
  const { tabManager, editorView } = view.task.taskView
  const isFolder = type === 'directory'
  const isExpanded = isFolder && view.isExpanded(node)
  const isActive = tabManager.activeFilePath === path
  const isMarked = isActive || view.selectedPaths.has(path) || (view.isMenuOpen && view.menuNode?.path === path)
  const status = isFolder ? undefined : view.statuses.get(path)
  const isRenaming = view.renamingPath === path

  const endRenaming = () => {
    if (row.current?.contains(document.activeElement)) row.current.focus()
    view.setRenamingPath(undefined)
  }
  let label: ReactNode = (
    <span className={cn('min-w-0 flex-1 truncate', status && NAME_LOOKS[status])}>{withVisibleMarks(name)}</span>
  )
  if (isRenaming) {
    label = (
      <RenameField
        label={`New name of ${name}`}
        initialValue={name}
        className="min-w-0 flex-1"
        onRename={newName => void view.rename(node, newName)}
        onEnd={endRenaming}
      />
    )
  }
  return (
    <div
      ref={row}
      role="treeitem"
      tabIndex={tabIndex}
      aria-level={depth + 1}
      aria-label={name}
      aria-selected={isActive || view.selectedPaths.has(path)}
      aria-expanded={isFolder ? isExpanded : undefined}
      draggable={!isRenaming}
      style={indent(depth)}
      className={cn(
        ROW,
        'transition-colors hover:bg-hover focus-visible:-outline-offset-2',
        isMarked && 'bg-selected text-foreground hover:bg-selected',
        isHidden && !isMarked && 'text-foreground-passive',
        view.draggingPath === path && 'opacity-40',
        view.dropTargetPath === path && 'bg-accent-soft inset-ring inset-ring-accent',
      )}
      onClick={event => !isRenaming && view.click(node, event)}
      onDoubleClick={() => !isFolder && !isRenaming && view.edit(path)}
      onKeyDown={event => {
        if (event.key !== 'Enter' && event.key !== ' ') return
        event.preventDefault()
        view.open(node)
      }}
      onContextMenu={() => view.openMenu(node)}
      onDragStart={event => {
        event.dataTransfer.setData(DRAG_TYPE, path)
        event.dataTransfer.effectAllowed = 'move'
        view.startDrag(path)
      }}
      onDragEnd={view.endDrag}
      onDragEnter={event => {
        if (!isTreeDrag(event)) return
        event.preventDefault()
        view.dragOver(node)
      }}
      onDragOver={event => {
        if (!isTreeDrag(event)) return
        event.preventDefault()
        event.dataTransfer.dropEffect = 'move'
      }}
      onDrop={event => {
        if (!isTreeDrag(event)) return
        event.preventDefault()
        void view.drop(event.dataTransfer.getData(DRAG_TYPE), node)
      }}
    >
      <ChevronRight
        aria-hidden
        className={cn(
          'size-3 shrink-0 text-foreground-passive transition-[rotate] duration-(--motion-move)',
          isExpanded && 'rotate-90',
          !isFolder && 'invisible',
        )}
      />
      <NodeIcon node={node} isExpanded={isExpanded} />
      {label}
      {!isFolder && editorView.hasUnsavedText(path) && (
        <span role="img" aria-label="Not saved" title="Not saved" className="size-2 rounded-full bg-foreground-muted" />
      )}
      {status && <GitChangeStatusIcon status={status} />}
    </div>
  )
})

/** The field for the name of a new file or folder. */
export function NewItemRow({ view, item }: { view: FileTreeView; item: PendingNewItem }) {
  return (
    <div role="treeitem" aria-level={item.depth + 1} aria-selected={false} className={ROW} style={indent(item.depth)}>
      <span className="w-3 shrink-0" />
      <NodeIcon node={{ name: '', type: item.type }} />
      <RenameField
        label={item.type === 'file' ? 'Name of the new file' : 'Name of the new folder'}
        initialValue=""
        className="min-w-0 flex-1"
        onRename={name => void view.create(item, name)}
        onEnd={view.endNewItem}
      />
    </div>
  )
}
