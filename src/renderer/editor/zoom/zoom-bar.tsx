import { Minus, Plus } from 'lucide-react'

import { Button, cn } from '../../core/ui/index.ts'
import { ZOOM_STEP, type Zoom } from './use-zoom.ts'

/** The zoom buttons below an image or document. */
export function ZoomBar({ zoom, adjust, reset }: Pick<Zoom, 'zoom' | 'adjust' | 'reset'>) {
  return (
    <div className="flex shrink-0 justify-end border-t bg-background-1 px-2 py-1">
      <Button
        variant="ghost"
        size="icon-xs"
        aria-label="Zoom out"
        title="Zoom out (-)"
        onClick={() => adjust(-ZOOM_STEP)}
      >
        <Minus />
      </Button>
      <Button
        variant="ghost"
        size="xs"
        title="Reset zoom (Ctrl+0)"
        className={cn('min-w-12 tabular-nums', zoom === 1 && 'text-foreground-passive')}
        onClick={reset}
      >
        {Math.round(zoom * 100)}%
      </Button>
      <Button variant="ghost" size="icon-xs" aria-label="Zoom in" title="Zoom in (+)" onClick={() => adjust(ZOOM_STEP)}>
        <Plus />
      </Button>
    </div>
  )
}
