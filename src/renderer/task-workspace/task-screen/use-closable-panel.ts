import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import type { OnPanelResize, PanelImperativeHandle } from 'react-resizable-panels'

interface Options {
  isOpen: boolean
  /** The person has closed or opened the panel by its edge. */
  onChange: (isOpen: boolean) => void
  defaultSize: string
  minSize: string
  /** A media query: in such a window there is no room for the panel. */
  tooSmall: string
}

/** The properties of a panel that is as open as the task's screen says. */
export function useClosablePanel({ isOpen, onChange, defaultSize, minSize, tooSmall }: Options) {
  const panelRef = useRef<PanelImperativeHandle>(null)
  const [wasOpen] = useState(isOpen)
  const isNew = useRef(!wasOpen)
  useLayoutEffect(() => {
    const panel = panelRef.current
    if (!panel || panel.isCollapsed() !== isOpen) return
    if (!isOpen) {
      panel.collapse()
    } else if (isNew.current) {
      // It has no earlier size to return to.
      panel.resize(defaultSize)
    } else {
      panel.expand()
    }
    // In a narrow window, its share is too little to open it.
    if (isOpen && panel.isCollapsed()) panel.resize(minSize)
    isNew.current &&= !isOpen
  }, [isOpen, defaultSize, minSize])

  const close = useEffectEvent(() => {
    if (isOpen) onChange(false)
    return isOpen
  })
  const open = useEffectEvent(() => onChange(true))
  useEffect(() => {
    const window = matchMedia(tooSmall)
    let hasClosed = false
    const follow = () => {
      if (window.matches) hasClosed = close()
      else if (hasClosed) open()
    }
    window.addEventListener('change', follow)
    return () => window.removeEventListener('change', follow)
  }, [tooSmall])

  const onResize: OnPanelResize = (_size, _id, previous) => {
    // The first report tells only how the panel was made.
    if (previous) onChange(!panelRef.current?.isCollapsed())
  }
  return {
    panelRef,
    collapsible: true,
    minSize,
    defaultSize: wasOpen ? defaultSize : '0px',
    // A larger window has more room for the agents.
    groupResizeBehavior: 'preserve-pixel-size' as const,
    onResize,
  }
}
