import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import type { OnPanelResize, PanelImperativeHandle } from 'react-resizable-panels'

import { FIELD } from '../../core/focus/index.ts'

interface Options {
  /** The panel's size is stored under this key, so that it is the same in all tasks. */
  sizeKey: string
  isOpen: boolean
  /** Called when the person has closed or opened the panel by dragging its edge. */
  onChange: (isOpen: boolean) => void
  defaultSize: string
  minSize: string
  /** A media query for windows that have no room for the panel. It stays open there while the person types in it. */
  tooSmall: string
  /** The task's panels that were closed because of `tooSmall`, by their `sizeKey`. They open when the window grows. */
  withoutRoom: Set<string>
}

/** Returns the props of a panel that follows `isOpen`. */
export function useClosablePanel({ sizeKey, isOpen, onChange, minSize, tooSmall, withoutRoom, ...options }: Options) {
  const panelRef = useRef<PanelImperativeHandle>(null)
  const elementRef = useRef<HTMLDivElement>(null)
  const [defaultSize] = useState(() => localStorage.getItem(sizeKey) ?? options.defaultSize)
  const [wasOpen] = useState(isOpen)
  const isNew = useRef(!wasOpen)
  useLayoutEffect(() => {
    const panel = panelRef.current
    if (!panel || panel.isCollapsed() !== isOpen) return
    if (!isOpen) {
      panel.collapse()
    } else if (isNew.current) {
      // A new panel has no earlier size that `expand` could restore.
      panel.resize(defaultSize)
    } else {
      panel.expand()
    }
    // In a narrow window, the previous share can be too small to open the panel.
    if (isOpen && panel.isCollapsed()) panel.resize(minSize)
    isNew.current &&= !isOpen
  }, [isOpen, defaultSize, minSize])

  const close = useEffectEvent(() => {
    const focused = document.activeElement
    // What the person types next would press a button, or answer an agent.
    const isTypedIn = focused?.matches(FIELD) && elementRef.current?.contains(focused)
    const closes = isOpen && !isTypedIn
    if (closes) onChange(false)
    return closes
  })
  const open = useEffectEvent(() => onChange(true))
  useEffect(() => {
    const window = matchMedia(tooSmall)
    const follow = () => {
      if (!window.matches) {
        if (withoutRoom.delete(sizeKey)) open()
      } else if (close()) {
        withoutRoom.add(sizeKey)
      }
    }
    // The window may have grown while another task was shown.
    if (!window.matches) follow()
    window.addEventListener('change', follow)
    return () => window.removeEventListener('change', follow)
  }, [tooSmall, withoutRoom, sizeKey])
  useEffect(() => {
    // From now on the person decides, even in a small window.
    if (isOpen) withoutRoom.delete(sizeKey)
  }, [isOpen, withoutRoom, sizeKey])

  const onResize: OnPanelResize = ({ inPixels }, _id, previous) => {
    // The first call only reports the initial size.
    if (!previous) return
    const isCollapsed = panelRef.current?.isCollapsed() ?? true
    if (!isCollapsed && inPixels > 0) localStorage.setItem(sizeKey, `${Math.round(inPixels)}px`)
    onChange(!isCollapsed)
  }
  return {
    panelRef,
    elementRef,
    collapsible: true,
    minSize,
    defaultSize: wasOpen ? defaultSize : '0px',
    // When the window grows, the main area gets the additional space.
    groupResizeBehavior: 'preserve-pixel-size' as const,
    onResize,
  }
}
