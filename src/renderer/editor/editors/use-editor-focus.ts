import { reaction } from 'mobx'
import { useEffect } from 'react'

import type { TaskViewStore } from '../../stores/task-view/index.ts'
import type { CodeEditor } from './code-editors.ts'

/** Moves the keyboard to what shows a text, when the text is there and when the person comes back to the main area. */
export function useMainFocus(
  target: { focus: () => void } | null | undefined,
  shownText: string | undefined,
  taskView: TaskViewStore,
) {
  useEffect(() => {
    if (!target || shownText === undefined) return
    const holder = document.activeElement
    // Whoever opened the file from a list may want to go on there. What was hidden holds the focus for one more frame.
    if (holder === document.body || holder?.checkVisibility() === false) target.focus()
  }, [target, shownText])

  useEffect(() => {
    if (!target) return undefined
    return reaction(
      () => taskView.focusedRegion,
      region => region === 'main' && target.focus(),
    )
  }, [target, taskView])
}

/** The same for an editor, which also tells when the person goes there. */
export function useEditorFocus(editor: CodeEditor | undefined, shownText: string | undefined, taskView: TaskViewStore) {
  useMainFocus(editor, shownText, taskView)
  useEffect(() => {
    const watch = editor?.onDidFocusEditorWidget(() => taskView.setFocusedRegion('main'))
    return () => watch?.dispose()
  }, [editor, taskView])
}
