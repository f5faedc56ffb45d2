import { ChevronDown } from 'lucide-react'
import type { ReactNode } from 'react'

import { Badge, Checkbox, cn } from '../../core/ui/index.ts'

interface SectionHeaderProps {
  label: string
  count: number
  selectionState: 'none' | 'partial' | 'all'
  onToggleAll: () => void
  collapsed: boolean
  onToggleCollapsed: () => void
  /** At the right end. */
  actions?: ReactNode
}

export function SectionHeader({ label, count, selectionState, collapsed, actions, ...on }: SectionHeaderProps) {
  return (
    <header className="flex h-10 shrink-0 items-center gap-2 px-3">
      <button
        type="button"
        aria-expanded={!collapsed}
        className="flex h-full min-w-0 flex-1 items-center gap-2 font-medium outline-none focus-visible:outline-2 focus-visible:-outline-offset-2 focus-visible:outline-accent"
        onClick={on.onToggleCollapsed}
      >
        <span className="truncate">{label}</span>
        <Badge variant="secondary">{count}</Badge>
        <ChevronDown
          aria-hidden
          className={cn(
            'size-3.5 shrink-0 text-foreground-passive transition-[rotate] duration-(--motion-move)',
            collapsed && '-rotate-90',
          )}
        />
      </button>
      <Checkbox
        aria-label={`Select all ${label.toLowerCase()}`}
        checked={selectionState === 'all'}
        indeterminate={selectionState === 'partial'}
        disabled={count === 0}
        onCheckedChange={on.onToggleAll}
      />
      {actions}
    </header>
  )
}
