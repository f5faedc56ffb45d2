import { reaction } from 'mobx'
import { useEffect } from 'react'

import type { TaskViewStore } from '../../stores/task-view/index.ts'
import type { CodeEditor } from './code-editors.ts'

/** Lets the person type in the editor when its text is there, and when they come back to the main area. */
export function useEditorFocus(editor: CodeEditor | undefined, shownText: string | undefined, taskView: TaskViewStore) {
  useEffect(() => {
    // Whoever opened the file from a list may want to go on there.
    if (editor && shownText !== undefined && document.activeElement === document.body) editor.focus()
  }, [editor, shownText])

  useEffect(() => {
    if (!editor) return undefined
    const watch = editor.onDidFocusEditorWidget(() => taskView.setFocusedRegion('main'))
    const stop = reaction(
      () => taskView.focusedRegion,
      region => region === 'main' && editor.focus(),
    )
    return () => {
      watch.dispose()
      stop()
    }
  }, [editor, taskView])
}
