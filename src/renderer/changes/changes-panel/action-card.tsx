import type { LucideIcon } from 'lucide-react'
import type { ReactNode } from 'react'

import { Button, cn, Tooltip, TooltipContent, TooltipTrigger } from '../../core/ui/index.ts'

interface ActionCardProps {
  selectedCount: number
  /** Actions for the selected files, or for all files if none is selected. */
  children: ReactNode
}

/** The actions above a list of files. */
export function ActionCard({ selectedCount, children }: ActionCardProps) {
  const label = selectedCount > 0 ? `${selectedCount} file${selectedCount === 1 ? '' : 's'} selected` : 'All files'
  return (
    <div className="flex h-7 shrink-0 items-center pr-1 pl-3 text-small text-foreground-passive">
      <span className="min-w-0 flex-1 truncate">{label}</span>
      {children}
    </div>
  )
}

interface FilesButtonProps {
  icon: LucideIcon
  label: string
  tooltip: string
  isRisky?: boolean
  onClick: () => void
}

export function FilesButton({ icon: Icon, label, tooltip, isRisky, onClick }: FilesButtonProps) {
  return (
    <Tooltip>
      <TooltipTrigger
        render={
          <Button variant="ghost" size="xs" onClick={onClick}>
            <Icon aria-hidden className={cn('size-3', isRisky && 'text-destructive')} />
            {label}
          </Button>
        }
      />
      <TooltipContent side="bottom">{tooltip}</TooltipContent>
    </Tooltip>
  )
}
