/*
 * Keeps comments on their lines while a text is edited. When the effect starts, comments are first
 * searched by their text, then invisible marks are set on their lines, and after each change of
 * the content the positions of the marks are written to the store.
 */
import { runInAction } from 'mobx'
import type { editor } from 'monaco-editor/editor'
import { useEffect, useEffectEvent } from 'react'

import type { DraftComment, DraftCommentsStore } from '../../stores/draft-comments/index.ts'
import type { CodeEditor, EditorAtHand } from '../editors/index.ts'

/** Moves comments together with their lines when the text changes. */
export function useMovingLines(
  { monaco, editor: codeEditor }: EditorAtHand<CodeEditor>,
  comments: readonly DraftComment[],
  store: DraftCommentsStore,
): void {
  // Holds ids and line numbers alone, so editing the words of a comment does not set the marks
  // anew.
  const key = JSON.stringify(comments.map(({ id, lineNumber }) => [id, lineNumber]))
  /** The text may have changed while it was not shown, so the lines are searched again. */
  const findAgain = useEffectEvent((model: editor.ITextModel) => {
    for (const comment of comments) {
      const line = findLine(model, comment)
      store.moveComment(comment.id, line, model.getLineContent(line))
    }
  })
  useEffect(() => {
    const model = codeEditor.getModel()
    const places = JSON.parse(key) as Array<[id: string, lineNumber: number]>
    if (!model || places.length === 0) return undefined
    runInAction(() => findAgain(model))
    const stickiness = monaco.editor.TrackedRangeStickiness.NeverGrowsWhenTypingAtEdges
    const marks = codeEditor.createDecorationsCollection(
      places.map(([, lineNumber]) => {
        // The number may lie past the end of a text that became shorter, and the model has no such
        // line.
        const line = Math.min(lineNumber, model.getLineCount())
        return { range: new monaco.Range(line, 1, line, model.getLineMaxColumn(line)), options: { stickiness } }
      }),
    )
    // Marks and places have the same order, so the index leads from a mark to its comment. The
    // line's present text is stored, too, for the next search.
    const follow = () => {
      for (const [index, [id]] of places.entries()) {
        const line = marks.getRange(index)?.startLineNumber
        if (line !== undefined) store.moveComment(id, line, model.getLineContent(line))
      }
    }
    const watch = model.onDidChangeContent(() => runInAction(follow))
    return () => {
      watch.dispose()
      marks.clear()
    }
  }, [monaco, codeEditor, store, key])
}

type Line = { lineNumber: number; lineContent?: string | null }

/** Returns the nearest line with the same text, or else the line with the same number. */
export function findLine(
  text: Pick<editor.ITextModel, 'getLineCount' | 'getLineContent'>,
  { lineNumber, lineContent }: Line,
): number {
  const count = text.getLineCount()
  const start = Math.min(lineNumber, count)
  // Blank lines look alike, so their text can't tell which one was meant.
  if (!lineContent?.trim()) return start
  for (let distance = 0; distance < count; distance++) {
    const found = [start - distance, start + distance].find(
      line => line >= 1 && line <= count && text.getLineContent(line) === lineContent,
    )
    if (found !== undefined) return found
  }
  return start
}
