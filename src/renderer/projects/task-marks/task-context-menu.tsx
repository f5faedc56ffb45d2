import { skipToken, useQuery } from '@tanstack/react-query'
import { Archive, Copy, Pencil, Pin, PinOff, RotateCcw, Trash2 } from 'lucide-react'
import type { ReactElement } from 'react'

import { toast } from '../../core/toast/index.ts'
import {
  ContextMenu,
  ContextMenuContent,
  ContextMenuItem,
  ContextMenuSeparator,
  ContextMenuTrigger,
} from '../../core/ui/index.ts'

async function copy(text: string, name: 'Branch name' | 'Path'): Promise<void> {
  try {
    await navigator.clipboard.writeText(text)
    toast({ title: `${name} copied` })
  } catch {
    const description = `The ${name.toLowerCase()} could not be copied to the clipboard.`
    toast({ title: 'Copy failed', description, variant: 'destructive' })
  }
}

interface CopyPathItemProps {
  taskId: string
  path: NonNullable<TaskContextMenuProps['worktreePath']>
}

/** Disabled for a task without a folder. It is not hidden, since the other items would move when the answer arrives. */
function CopyPathItem({ taskId, path }: CopyPathItemProps) {
  const isKnown = typeof path === 'string'
  const { data } = useQuery({
    queryKey: ['taskPath', taskId],
    queryFn: isKnown ? skipToken : path,
    gcTime: 0,
  })
  const text = isKnown ? path : data
  return (
    <ContextMenuItem disabled={!text} onClick={() => text && void copy(text, 'Path')}>
      <Copy /> Copy file path
    </ContextMenuItem>
  )
}

interface TaskContextMenuProps {
  taskId: string
  /** The element that opens the menu. It must accept props and a ref. */
  children: ReactElement
  isPinned: boolean
  canPin: boolean
  isArchived: boolean
  branchName?: string
  /** A function if the path must be requested first. Its answer may be empty. */
  worktreePath?: string | (() => Promise<string>)
  onPin: () => void
  onUnpin: () => void
  /** This and the next one are undefined for a task that is still being created. */
  onRename?: () => void
  onArchive?: () => void
  onRestore?: () => void
  /** Set for a task on an SSH host. */
  onReconnect?: () => void
  /** The menu does not ask for confirmation, so this function must. */
  onDelete: () => void
}

/** The context menu of a task in all lists. */
export function TaskContextMenu({
  taskId,
  children,
  isPinned,
  canPin,
  isArchived,
  branchName,
  worktreePath,
  onPin,
  onUnpin,
  onRename,
  onArchive,
  onRestore,
  onReconnect,
  onDelete,
}: TaskContextMenuProps) {
  return (
    <ContextMenu>
      <ContextMenuTrigger render={children} />
      <ContextMenuContent>
        {canPin && (
          <ContextMenuItem onClick={isPinned ? onUnpin : onPin}>
            {isPinned ? <PinOff /> : <Pin />} {isPinned ? 'Unpin task' : 'Pin task'}
          </ContextMenuItem>
        )}
        {onRename && (
          <ContextMenuItem onClick={onRename}>
            <Pencil /> Rename
          </ContextMenuItem>
        )}
        {onReconnect && (
          <ContextMenuItem onClick={onReconnect}>
            <RotateCcw /> Reconnect
          </ContextMenuItem>
        )}
        {!isArchived && onArchive && (
          <ContextMenuItem onClick={onArchive}>
            <Archive /> Archive
          </ContextMenuItem>
        )}
        {isArchived && onRestore && (
          <ContextMenuItem onClick={onRestore}>
            <RotateCcw /> Restore
          </ContextMenuItem>
        )}
        {branchName && (
          <ContextMenuItem onClick={() => void copy(branchName, 'Branch name')}>
            <Copy /> Copy branch name
          </ContextMenuItem>
        )}
        {worktreePath && <CopyPathItem taskId={taskId} path={worktreePath} />}
        {onRename && <ContextMenuSeparator />}
        <ContextMenuItem variant="destructive" onClick={onDelete}>
          <Trash2 /> Delete
        </ContextMenuItem>
      </ContextMenuContent>
    </ContextMenu>
  )
}
