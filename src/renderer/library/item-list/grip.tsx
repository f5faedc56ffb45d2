import { GripVertical } from 'lucide-react'

export const GRIP = '[data-grip]'

interface GripProps {
  /** What it moves. */
  name: string
  tabIndex: number
}

/** Moves its row in an `ItemList`: by dragging it, or with the arrow keys while it has the focus. */
export function Grip({ name, tabIndex }: GripProps) {
  return (
    <button
      type="button"
      data-grip
      tabIndex={tabIndex}
      aria-label={`Drag to reorder ${name}`}
      aria-keyshortcuts="ArrowUp ArrowDown"
      title="Drag to reorder, or press ↑ and ↓"
      className="-mx-1 flex h-6 w-5 cursor-grab touch-none items-center justify-center rounded-chip text-foreground-passive"
    >
      <GripVertical className="size-3.5" />
    </button>
  )
}
