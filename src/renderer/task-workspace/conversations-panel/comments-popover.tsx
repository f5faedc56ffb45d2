import { ArrowUp, MessageSquare, Trash2 } from 'lucide-react'
import { useState } from 'react'

import {
  Badge,
  Button,
  IconButton,
  Popover,
  PopoverContent,
  PopoverTrigger,
  Tooltip,
  TooltipContent,
  TooltipTrigger,
} from '../../core/ui/index.ts'
import type { DraftComment } from '../../stores/draft-comments/index.ts'

interface CommentsPopoverProps {
  comments: DraftComment[]
  /** Whether there is an agent that can receive the comments. */
  canApplyContext: boolean
  onApply: () => void
  onDelete: (commentId: string) => void
}

/** Shows the review comments that were not sent to the agent yet. */
export function CommentsPopover({ comments, canApplyContext, onApply, onDelete }: CommentsPopoverProps) {
  const [isOpen, setIsOpen] = useState(false)
  const count = `${comments.length} comment${comments.length === 1 ? '' : 's'}`
  const paths = [...new Set(comments.map(({ filePath }) => filePath))]
  return (
    <Popover open={isOpen} onOpenChange={setIsOpen}>
      <Tooltip>
        <TooltipTrigger
          render={
            <PopoverTrigger
              render={
                <Button variant="ghost" size="xs">
                  <MessageSquare />
                  Comments
                  <Badge variant="secondary">{comments.length}</Badge>
                </Button>
              }
            />
          }
        />
        <TooltipContent>
          {canApplyContext ? `${count} pending` : 'Create and select a conversation first'}
        </TooltipContent>
      </Tooltip>
      <PopoverContent
        aria-label="Review comments"
        side="top"
        align="start"
        className="max-h-[min(24rem,var(--available-height))] w-80 gap-0 p-0"
      >
        <header className="flex items-center gap-2 border-b py-2 pr-2 pl-3">
          <div className="min-w-0 flex-1">
            <h2 className="font-medium">Review comments</h2>
            <p className="text-small text-foreground-passive">{count} ready to add to the chat input</p>
          </div>
          <IconButton
            label="Add comments to chat input"
            variant="outline"
            disabled={!canApplyContext}
            onClick={() => {
              setIsOpen(false)
              onApply()
            }}
          >
            <ArrowUp />
          </IconButton>
        </header>
        <div className="min-h-0 overflow-y-auto p-2">
          {paths.map(path => (
            <section key={path} aria-label={path} className="mb-2 last:mb-0">
              <h3 title={path} className="truncate px-1 text-caption text-foreground-passive">
                {path}
              </h3>
              {comments
                .filter(({ filePath }) => filePath === path)
                .map(({ id, lineNumber, content }) => (
                  <div key={id} className="flex items-start gap-2 rounded-control py-1 pl-1 hover:bg-hover">
                    <p className="line-clamp-2 min-w-0 flex-1 text-small wrap-anywhere">
                      <span className="mr-2 text-foreground-passive">Line {lineNumber}</span>
                      {content}
                    </p>
                    <IconButton
                      label={`Delete the comment on line ${lineNumber}`}
                      size="icon-xs"
                      className="-my-1"
                      onClick={() => onDelete(id)}
                    >
                      <Trash2 />
                    </IconButton>
                  </div>
                ))}
            </section>
          ))}
        </div>
      </PopoverContent>
    </Popover>
  )
}
