import { useCallback, useState, type KeyboardEvent, type RefCallback } from 'react'

export const ZOOM_STEP = 0.1

export interface Zoom {
  /** 1 for 100 %. */
  zoom: number
  adjust: (delta: number) => void
  reset: () => void
  /** For the zoomed area. */
  ref: RefCallback<HTMLElement>
  onKeyDown: (event: KeyboardEvent) => void
}

/** Keeps to one decimal and to the bounds. */
export function stepZoom(zoom: number, delta: number, min: number, max: number): number {
  return Math.min(max, Math.max(min, Math.round((zoom + delta) * 10) / 10))
}

/** Zooms by the wheel with Ctrl or ⌘, by the keys "+", "-" and Ctrl+0, and by a `ZoomBar`. */
export function useZoom(min: number, max: number): Zoom {
  const [zoom, setZoom] = useState(1)
  const adjust = useCallback((delta: number) => setZoom(now => stepZoom(now, delta, min, max)), [min, max])
  const reset = () => setZoom(1)
  const ref = useCallback(
    (area: HTMLElement | null) => {
      const onWheel = (event: WheelEvent) => {
        if (!event.ctrlKey && !event.metaKey) return
        event.preventDefault()
        adjust(event.deltaY < 0 ? ZOOM_STEP : -ZOOM_STEP)
      }
      // React's own listener could not keep the page from zooming.
      area?.addEventListener('wheel', onWheel, { passive: false })
      return () => area?.removeEventListener('wheel', onWheel)
    },
    [adjust],
  )
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === '+' || event.key === '=') adjust(ZOOM_STEP)
    else if (event.key === '-') adjust(-ZOOM_STEP)
    else if (event.key === '0' && (event.ctrlKey || event.metaKey)) reset()
    else return
    event.preventDefault()
  }
  return { zoom, adjust, reset, ref, onKeyDown }
}
