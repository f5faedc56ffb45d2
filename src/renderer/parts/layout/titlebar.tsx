import { ArrowLeft, ArrowRight, PanelLeft } from 'lucide-react'
import { observer } from 'mobx-react-lite'
import type { ReactNode } from 'react'

import { navigationHistory } from '../../core/navigation/index.ts'
import { cn, IconButton } from '../../core/ui/index.ts'
import { applyHistoryEntry } from '../../stores/app-state/index.ts'
import { useWorkspaceLayoutContext } from './layout-context.tsx'

/** The buttons for back and forward through views and tabs of tasks. */
export const NavButtons = observer(() => {
  const { canGoBack, canGoForward, back, forward } = navigationHistory
  return (
    // The keyboard stays where it is, as after a click elsewhere in this bar. The place to which they lead asks for it.
    <div
      className="flex [app-region:no-drag] @max-[240px]/titlebar:hidden @max-[136px]:hidden"
      onMouseDown={event => event.preventDefault()}
    >
      <IconButton label="Go Back" shortcut="navigateBack" disabled={!canGoBack} onClick={() => back(applyHistoryEntry)}>
        <ArrowLeft />
      </IconButton>
      <IconButton
        label="Go Forward"
        shortcut="navigateForward"
        disabled={!canGoForward}
        onClick={() => forward(applyHistoryEntry)}
      >
        <ArrowRight />
      </IconButton>
    </div>
  )
})

/**
 * The bar above a view, which also moves the window when it is dragged. If it is empty, it looks like a part of the
 * page below.
 */
export function Titlebar({ leftSlot, rightSlot }: { leftSlot?: ReactNode; rightSlot?: ReactNode }) {
  const { isLeftOpen, toggleLeft } = useWorkspaceLayoutContext()
  const isPlain = !leftSlot && !rightSlot
  return (
    <header
      data-slot="titlebar"
      className={cn(
        '@container/titlebar flex h-10 shrink-0 items-center gap-1 border-b pr-2 [app-region:drag]',
        isPlain ? 'border-transparent' : 'bg-background',
        // Leaves room for the application menu in the corner.
        isLeftOpen ? 'pl-2' : 'pl-11',
      )}
    >
      {!isLeftOpen && (
        <>
          <IconButton
            label="Expand sidebar"
            className="[app-region:no-drag]"
            // The keyboard stays where it is, since the button goes at once.
            onMouseDown={event => event.preventDefault()}
            onClick={toggleLeft}
          >
            <PanelLeft />
          </IconButton>
          <NavButtons />
        </>
      )}
      <div className="flex min-w-0 items-center gap-1 [app-region:no-drag]">{leftSlot}</div>
      <div className="ml-auto flex shrink-0 items-center gap-1 [app-region:no-drag]">{rightSlot}</div>
    </header>
  )
}
