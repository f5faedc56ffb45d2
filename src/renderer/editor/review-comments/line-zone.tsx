import type { editor } from 'monaco-editor/editor'
import { useLayoutEffect, useRef, useState, type ReactNode } from 'react'
import { createPortal } from 'react-dom'

/** A card of 140 px with a margin of 12 px. */
const ZONE_HEIGHT_PX = 164

interface LineZoneProps {
  codeEditor: editor.ICodeEditor
  lineNumber: number
  children: ReactNode
}

/**
 * Shows its children between the lines of an editor, even where unchanged lines are collapsed. The editor hides
 * elements between its lines from screen readers. So it only keeps a gap there, and this component is placed over the
 * gap.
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

  // Moved instead of recreated, so that a field inside keeps the focus.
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
