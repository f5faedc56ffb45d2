import { useEffect, useMemo, useRef, type ComponentProps } from 'react'

import { ResizableHandle } from '../../core/ui/index.ts'
import { panelDragStore } from './panel-drag-store.ts'

type DividerProps = Omit<ComponentProps<typeof ResizableHandle>, 'onPointerDown' | 'onPointerUp' | 'onPointerCancel'>

/** The line between two panels. `panelDragStore` tells the whole window while it is dragged. */
export function PanelDivider(props: DividerProps) {
  const isDragging = useRef(false)
  const { start, end } = useMemo(() => {
    const set = (value: boolean) => () => {
      if (value === isDragging.current) return
      isDragging.current = value
      panelDragStore.setDragging(value)
    }
    return { start: set(true), end: set(false) }
  }, [])
  useEffect(() => end, [end])
  return <ResizableHandle onPointerDown={start} onPointerUp={end} onPointerCancel={end} {...props} />
}
