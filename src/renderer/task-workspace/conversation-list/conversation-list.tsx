import { useVirtualizer } from '@tanstack/react-virtual'
import { Plus } from 'lucide-react'
import { observer } from 'mobx-react-lite'
import { useRef, useState } from 'react'

import { showModal } from '../../core/modal-host/index.ts'
import { cn, EmptyState, IconButton, MicroLabel } from '../../core/ui/index.ts'
import { useProvisionedTask } from '../../parts/task-context/index.ts'
import { ConversationRow } from './conversation-row.tsx'
import { orderConversations, reorderIds } from './list-order.ts'
import { startNewConversation } from './new-conversation.ts'

const ROW_HEIGHT = 32
const OVERSCAN_ROWS = 5

interface Selection {
  ids: string[]
  /** Index of the row that was clicked last, where a range selection starts. */
  anchor: number | undefined
}

const NOTHING_SELECTED: Selection = { ids: [], anchor: undefined }

/** Lists the task's agents, the most recently used first. */
export const SidebarConversationsList = observer(() => {
  const { projectId, taskId, conversations: manager, taskView } = useProvisionedTask()
  const { tabManager } = taskView
  const [editingId, setEditingId] = useState<string>()
  const [selection, setSelection] = useState(NOTHING_SELECTED)
  const [manualOrder, setManualOrder] = useState<string[]>()
  const [drag, setDrag] = useState<{ id: string; gap?: number }>()

  const ids = orderConversations(
    [...manager.conversations.values()].map(({ data }) => data),
    manualOrder,
  )
  const list = useRef<HTMLDivElement>(null)
  const virtual = useVirtualizer({
    count: ids.length,
    getScrollElement: () => list.current,
    getItemKey: index => ids[index]!,
    estimateSize: () => ROW_HEIGHT,
    overscan: OVERSCAN_ROWS,
  })

  const select = (id: string, shiftKey: boolean) => {
    const index = ids.indexOf(id)
    const { anchor } = selection
    if (!shiftKey || anchor === undefined) setSelection({ ids: [id], anchor: index })
    else setSelection({ ids: ids.slice(Math.min(anchor, index), Math.max(anchor, index) + 1), anchor })
  }
  const selected = selection.ids.filter(id => ids.includes(id))
  const deleteSelected = () => {
    const what = `${selected.length} conversations`
    showModal('confirmActionModal', {
      title: `Delete ${what}`,
      description: `${what} will be permanently deleted. This action cannot be undone.`,
      confirmLabel: 'Delete',
      variant: 'destructive',
      onSuccess: () => {
        for (const id of selected) manager.deleteConversation(id).catch(() => {})
        setSelection(NOTHING_SELECTED)
      },
    })
  }
  const drop = () => {
    if (drag?.gap !== undefined) setManualOrder(reorderIds(ids, drag.id, drag.gap))
    setDrag(undefined)
  }

  return (
    <section aria-label="Conversations" className="flex h-full flex-col">
      <header className="flex h-10 shrink-0 items-center justify-between pr-2 pl-4">
        <MicroLabel>Conversations</MicroLabel>
        <IconButton
          label="New conversation"
          shortcut="newConversation"
          size="icon-xs"
          onClick={() => startNewConversation(projectId, taskId)}
        >
          <Plus className="size-3.5" />
        </IconButton>
      </header>
      {ids.length === 0 && (
        <EmptyState label="No conversations yet" description="Create one to work with an agent in this task." />
      )}
      <div ref={list} className="min-h-0 flex-1 overflow-y-auto px-2">
        <ul className="relative" style={{ height: virtual.getTotalSize() }}>
          {virtual.getVirtualItems().map(({ index, start, key }) => {
            const id = ids[index]!
            const isLast = index === ids.length - 1
            return (
              <li
                key={key}
                draggable={editingId !== id}
                style={{ height: ROW_HEIGHT, translate: `0 ${start}px` }}
                className={cn(
                  'absolute inset-x-0 top-0 before:absolute before:inset-x-0 before:z-1 before:hidden before:h-0.5 before:bg-accent',
                  drag?.id === id && 'opacity-40',
                  drag?.gap === index && 'before:top-0 before:block',
                  isLast && drag?.gap === ids.length && 'before:bottom-0 before:block',
                )}
                onDragStart={event => {
                  event.dataTransfer.effectAllowed = 'move'
                  setDrag({ id })
                }}
                onDragOver={event => {
                  if (!drag) return
                  event.preventDefault()
                  const { top, height } = event.currentTarget.getBoundingClientRect()
                  const gap = event.clientY < top + height / 2 ? index : index + 1
                  if (gap !== drag.gap) setDrag({ ...drag, gap })
                }}
                onDrop={drop}
                onDragEnd={() => setDrag(undefined)}
              >
                <ConversationRow
                  conversationId={id}
                  isEditing={editingId === id}
                  isSelected={selected.length > 1 && selected.includes(id)}
                  selectedCount={selected.length}
                  onStartEditing={() => setEditingId(id)}
                  onStopEditing={() => setEditingId(undefined)}
                  onSelect={shiftKey => {
                    select(id, shiftKey)
                    if (shiftKey) return
                    tabManager.openConversation(id)
                    taskView.visit('main')
                  }}
                  onBulkDelete={deleteSelected}
                />
              </li>
            )
          })}
        </ul>
      </div>
    </section>
  )
})
