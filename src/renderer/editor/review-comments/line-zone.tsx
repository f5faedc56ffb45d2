import type { editor } from 'monaco-editor/editor'
import { useLayoutEffect, useRef, useState, type ReactNode } from 'react'
import { createPortal } from 'react-dom'

/** A card of 140 px with 12 px around it. */
const ZONE_HEIGHT_PX = 164

interface LineZoneProps {
  codeEditor: editor.ICodeEditor
  lineNumber: number
  children: ReactNode
}

/**
 * A place between the lines of an editor, below one of them. It shows also where unchanged lines are folded away. What
 * lies between the lines themselves is hidden from screen readers, so the editor keeps a gap there, and this lies over it.
 */
export function LineZone({ codeEditor, lineNumber, children }: LineZoneProps) {
  const [place] = useState(makePlace)
  const gap = useRef<{ id: string; zone: editor.IViewZone }>(undefined)
  useLayoutEffect(() => {
    const widget: editor.IOverlayWidget = {
      getId: () => `line-zone-${place.dataset.id}`,
      getDomNode: () => place,
      getPosition: () => null,
    }
    codeEditor.addOverlayWidget(widget)
    const zone: editor.IViewZone = {
      afterLineNumber: 0,
      heightInPx: ZONE_HEIGHT_PX,
      domNode: document.createElement('div'),
      showInHiddenAreas: true,
      onDomNodeTop: top => place.style.setProperty('top', `${top}px`),
    }
    codeEditor.changeViewZones(zones => {
      gap.current = { id: zones.addZone(zone), zone }
    })
    return () => {
      codeEditor.changeViewZones(zones => gap.current && zones.removeZone(gap.current.id))
      codeEditor.removeOverlayWidget(widget)
    }
  }, [codeEditor, place])

  // It moves by itself, so that a field in it keeps the focus.
  useLayoutEffect(() => {
    if (!gap.current) return
    const { id, zone } = gap.current
    zone.afterLineNumber = lineNumber
    codeEditor.changeViewZones(zones => zones.layoutZone(id))
  }, [codeEditor, lineNumber])
  return createPortal(children, place)
}

function makePlace(): HTMLElement {
  const place = document.createElement('div')
  place.className = 'comment-view-zone'
  place.dataset.id = crypto.randomUUID()
  return place
}
