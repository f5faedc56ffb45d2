import { Pencil, Trash2 } from 'lucide-react'
import { observer } from 'mobx-react-lite'

import { showModal } from '../../core/modal-host/index.ts'
import {
  cn,
  ContextMenu,
  ContextMenuContent,
  ContextMenuItem,
  ContextMenuSeparator,
  ContextMenuTrigger,
  formatTime,
  RelativeTime,
} from '../../core/ui/index.ts'
import { RenameField } from '../../parts/rename-field/index.tsx'
import { useProvisionedTask } from '../../parts/task-context/index.ts'
import { AgentStatusIndicator } from '../../projects/task-marks/index.ts'
import { formatConversationTitleForDisplay } from '../../stores/conversations/index.ts'
import { ConversationLogo } from './conversation-logo.tsx'

const TIME_STYLE = 'shrink-0 pr-1 text-right text-caption text-status-idle tabular-nums'

interface ConversationRowProps {
  conversationId: string
  isEditing: boolean
  isSelected: boolean
  selectedCount: number
  onStartEditing: () => void
  onStopEditing: () => void
  onSelect: (shiftKey: boolean) => void
  onBulkDelete: () => void
}

export const ConversationRow = observer((props: ConversationRowProps) => {
  const { conversationId: id, isEditing, isSelected, selectedCount } = props
  const { conversations: manager, taskView } = useProvisionedTask()
  const conversation = manager.conversations.get(id)
  if (!conversation) return null
  const { data, indicatorStatus, seen } = conversation
  const title = formatConversationTitleForDisplay(data.providerId, data.title)
  const logo = <ConversationLogo providerId={data.providerId} />
  if (isEditing) {
    return (
      <div className="flex h-full items-center gap-2 pr-1 pl-2">
        {logo}
        <RenameField
          label="Conversation name"
          initialValue={data.title}
          className="min-w-0 flex-1"
          onRename={name => void manager.renameConversation(id, name).catch(() => {})}
          onEnd={props.onStopEditing}
        />
      </div>
    )
  }
  const askToDelete = () =>
    showModal('confirmActionModal', {
      title: 'Delete conversation',
      description: `"${title}" will be permanently deleted. This action cannot be undone.`,
      confirmLabel: 'Delete',
      variant: 'destructive',
      onSuccess: () => void manager.deleteConversation(id).catch(() => {}),
    })
  const isRun = data.automationId !== null
  const isActive = taskView.tabManager.activeConversationId === id
  return (
    <ContextMenu>
      <ContextMenuTrigger
        render={
          <button
            type="button"
            aria-current={isActive}
            className={cn(
              'flex size-full items-center gap-2 rounded-control pr-1 pl-2 text-left text-foreground-muted transition-colors hover:bg-hover focus-visible:-outline-offset-2',
              (isActive || isSelected) && 'bg-selected text-foreground hover:bg-selected',
              !seen && 'font-medium text-foreground',
            )}
            onClick={event => props.onSelect(event.shiftKey)}
          >
            {logo}
            <span dir="auto" className="min-w-0 flex-1 truncate">
              {title}
            </span>
            {indicatorStatus && <AgentStatusIndicator status={indicatorStatus} disableTooltip />}
            {/* All runs of an automation have the same title. */}
            {isRun && <time className={TIME_STYLE}>{formatTime(data.lastInteractedAt)}</time>}
            {!isRun && !indicatorStatus && (
              <RelativeTime value={data.lastInteractedAt} compact className={cn('min-w-6', TIME_STYLE)} />
            )}
          </button>
        }
      />
      <ContextMenuContent>
        {isSelected ? (
          <ContextMenuItem variant="destructive" onClick={props.onBulkDelete}>
            <Trash2 />
            Delete {selectedCount} conversations
          </ContextMenuItem>
        ) : (
          <>
            <ContextMenuItem onClick={props.onStartEditing}>
              <Pencil />
              Rename
            </ContextMenuItem>
            <ContextMenuSeparator />
            <ContextMenuItem variant="destructive" onClick={askToDelete}>
              <Trash2 />
              Delete
            </ContextMenuItem>
          </>
        )}
      </ContextMenuContent>
    </ContextMenu>
  )
})
