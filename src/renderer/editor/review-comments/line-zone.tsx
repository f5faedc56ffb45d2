import type { editor } from 'monaco-editor/editor'
import { useLayoutEffect, useState, type ReactNode } from 'react'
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
  useLayoutEffect(() => {
    const widget: editor.IOverlayWidget = {
      getId: () => `line-zone-${lineNumber}-${place.dataset.id}`,
      getDomNode: () => place,
      getPosition: () => null,
    }
    codeEditor.addOverlayWidget(widget)
    let gap = ''
    codeEditor.changeViewZones(zones => {
      gap = zones.addZone({
        afterLineNumber: lineNumber,
        heightInPx: ZONE_HEIGHT_PX,
        domNode: document.createElement('div'),
        showInHiddenAreas: true,
        onDomNodeTop: top => place.style.setProperty('top', `${top}px`),
      })
    })
    return () => {
      codeEditor.changeViewZones(zones => zones.removeZone(gap))
      codeEditor.removeOverlayWidget(widget)
    }
  }, [codeEditor, lineNumber, place])
  return createPortal(children, place)
}

function makePlace(): HTMLElement {
  const place = document.createElement('div')
  place.className = 'comment-view-zone'
  place.dataset.id = crypto.randomUUID()
  return place
}
