import { useEffect, useRef, type DragEvent } from 'react'

/** The list starts to scroll at this distance from its edge, and scrolls faster towards the edge. */
const EDGE_PX = 60
const MAX_PX_PER_FRAME = 8

/**
 * Scrolls a list while something is dragged near its top or bottom. Returns a function that must be called with each
 * drag event.
 */
export function useEdgeScroll(list: HTMLElement | null, isDragging: boolean): (event: DragEvent) => void {
  const speed = useRef(0)
  useEffect(() => {
    if (!isDragging) return undefined
    speed.current = 0
    let frame = requestAnimationFrame(function scroll() {
      if (speed.current !== 0) list?.scrollBy(0, speed.current)
      frame = requestAnimationFrame(scroll)
    })
    return () => cancelAnimationFrame(frame)
  }, [list, isDragging])
  return event => {
    if (!list) return
    const { top, bottom } = list.getBoundingClientRect()
    const above = EDGE_PX - (event.clientY - top)
    const below = EDGE_PX - (bottom - event.clientY)
    const pace = (depth: number) => Math.ceil((Math.max(depth, 0) / EDGE_PX) * MAX_PX_PER_FRAME)
    speed.current = above > 0 ? -pace(above) : pace(below)
  }
}
