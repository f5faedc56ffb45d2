/*
 * Shows an icon in the editor's margin beside the hovered line and beside lines whose comment is
 * in work, and reports the line when the icon is clicked or the shortcut is pressed. Mouse events
 * set the hovered line, from which the icons are computed and drawn as decorations.
 */
import type { editor } from 'monaco-editor/editor'
import { useEffect, useEffectEvent, useState } from 'react'

import type { CodeEditor, EditorAtHand } from '../editors/index.ts'

const GLYPH = 'comment-hover-icon'
/**
 * Contains the plain class as well, so `isGlyph` accepts a click on either icon.
 */
const PINNED_GLYPH = 'comment-hover-icon comment-hover-icon-pinned'

/** Offers to add a comment to the line under the mouse, or by a shortcut to the line with the cursor. */
export function useCommentGlyphs(
  { monaco, editor: codeEditor }: EditorAtHand<CodeEditor>,
  linesInWork: number[],
  onBegin: (lineNumber: number) => void,
): void {
  const [hoveredLine, setHoveredLine] = useState<number>()
  // Calls the latest `onBegin` without registering the listeners again after each render.
  const begin = useEffectEvent(onBegin)

  useEffect(() => {
    const target = monaco.editor.MouseTargetType.GUTTER_GLYPH_MARGIN
    const isGlyph = (element: HTMLElement | null) => element?.classList.contains(GLYPH) ?? false
    const parts = [
      codeEditor.onMouseMove(event => {
        // Cards lie over the editor, so the mouse on a card would otherwise count as hovering a
        // line.
        const isOnCard = event.target.element?.closest('.comment-view-zone')
        setHoveredLine(isOnCard ? undefined : event.target.position?.lineNumber)
      }),
      codeEditor.onMouseLeave(() => setHoveredLine(undefined)),
      codeEditor.onMouseDown(({ target: { type, element, position }, event }) => {
        if (type !== target || !isGlyph(element) || !position) return
        event.preventDefault()
        event.stopPropagation()
        begin(position.lineNumber)
      }),
      codeEditor.addAction({
        id: 'addComment',
        label: 'Add Comment',
        keybindings: [monaco.KeyCode.F9],
        contextMenuGroupId: '9_comment',
        run: () => begin(codeEditor.getPosition()?.lineNumber ?? 1),
      }),
    ]
    return () => parts.forEach(part => part.dispose())
  }, [monaco, codeEditor])

  const glyphs = [
    ...linesInWork.map(line => [line, PINNED_GLYPH] as const),
    ...(hoveredLine === undefined || linesInWork.includes(hoveredLine) ? [] : [[hoveredLine, GLYPH] as const]),
  ]
  // The array is new on each render, but its string stays equal while the icons do, so the
  // decorations are not redrawn for nothing.
  const key = JSON.stringify(glyphs)
  useEffect(() => {
    const decorations = (JSON.parse(key) as typeof glyphs).map(([line, className]): editor.IModelDeltaDecoration => ({
      range: new monaco.Range(line, 1, line, 1),
      options: { glyphMarginClassName: className },
    }))
    const shown = codeEditor.createDecorationsCollection(decorations)
    return () => shown.clear()
  }, [monaco, codeEditor, key])
}
