import { useCallback, useEffect, useState, type KeyboardEvent, type RefCallback } from 'react'

import { useTaskFocus } from '../../parts/task-context/index.ts'

export const ZOOM_STEP = 0.1

export interface Zoom {
  /** 1 means 100 %. */
  zoom: number
  adjust: (delta: number) => void
  reset: () => void
  /** Ref of the element that is zoomed. */
  ref: RefCallback<HTMLElement>
  onKeyDown: (event: KeyboardEvent) => void
}

/** Rounds to one decimal and stays within the bounds. */
export function stepZoom(zoom: number, delta: number, min: number, max: number): number {
  return Math.min(max, Math.max(min, Math.round((zoom + delta) * 10) / 10))
}

/**
 * Zooms the file that the main area shows: with Ctrl or ⌘ and the wheel, with the keys "+", "-" and Ctrl+0, and with a
 * `ZoomBar`. The element takes the keyboard when the person goes there.
 */
export function useZoom(path: string, min: number, max: number): Zoom {
  const [zoom, setZoom] = useState(1)
  const adjust = useCallback((delta: number) => setZoom(now => stepZoom(now, delta, min, max)), [min, max])
  const reset = () => setZoom(1)
  const [area, setArea] = useState<HTMLElement | null>(null)
  useTaskFocus('main', area ? path : undefined, () => area?.focus())
  useEffect(() => {
    const onWheel = (event: WheelEvent) => {
      if (!event.ctrlKey && !event.metaKey) return
      event.preventDefault()
      adjust(event.deltaY < 0 ? ZOOM_STEP : -ZOOM_STEP)
    }
    // React's own wheel listener is passive and can't prevent the page from zooming.
    area?.addEventListener('wheel', onWheel, { passive: false })
    return () => area?.removeEventListener('wheel', onWheel)
  }, [area, adjust])
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === '+' || event.key === '=') adjust(ZOOM_STEP)
    else if (event.key === '-') adjust(-ZOOM_STEP)
    else if (event.key === '0' && (event.ctrlKey || event.metaKey)) reset()
    else return
    event.preventDefault()
  }
  return { zoom, adjust, reset, ref: setArea, onKeyDown }
}
