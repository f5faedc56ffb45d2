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

/** A place between the lines of an editor, below one of them. It shows also where unchanged lines are folded away. */
export function LineZone({ codeEditor, lineNumber, children }: LineZoneProps) {
  const [place] = useState(makePlace)
  useLayoutEffect(() => {
    let id = ''
    codeEditor.changeViewZones(zones => {
      id = zones.addZone({
        afterLineNumber: lineNumber,
        heightInPx: ZONE_HEIGHT_PX,
        domNode: place,
        suppressMouseDown: false,
        showInHiddenAreas: true,
      })
    })
    return () => codeEditor.changeViewZones(zones => zones.removeZone(id))
  }, [codeEditor, lineNumber, place])
  return createPortal(<div className="p-3">{children}</div>, place)
}

function makePlace(): HTMLElement {
  const place = document.createElement('div')
  place.className = 'comment-view-zone'
  return place
}
