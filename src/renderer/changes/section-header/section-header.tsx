import type { ReactNode } from 'react'

import { Checkbox } from '../../core/ui/index.ts'
import { FoldButton } from './fold-button.tsx'

interface SectionHeaderProps {
  label: string
  count: number
  selectionState: 'none' | 'partial' | 'all'
  onToggleAll: () => void
  collapsed: boolean
  onToggleCollapsed: () => void
}

export function SectionHeader({ selectionState, onToggleAll, ...section }: SectionHeaderProps) {
  return (
    <header className="flex h-10 shrink-0 items-center gap-2 px-3">
      <FoldButton {...section} />
      <Checkbox
        aria-label={`Select all ${section.label.toLowerCase()}`}
        checked={selectionState === 'all'}
        indeterminate={selectionState === 'partial'}
        disabled={section.count === 0}
        onCheckedChange={onToggleAll}
      />
    </header>
  )
}

/** The content below a header. In a low window it scrolls as a whole, so that everything can be reached. */
export function SectionBody({ children }: { children: ReactNode }) {
  return (
    <div className="flex min-h-0 scrollbar-slim flex-1 [scrollbar-gutter:auto]! flex-col overflow-y-auto">
      {children}
    </div>
  )
}
