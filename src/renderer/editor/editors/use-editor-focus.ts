import { useEffect } from 'react'

import { isPlaceAwaited } from '../../core/focus/index.ts'
import { useProvisionedTask, useTaskFocus } from '../../parts/task-context/index.ts'
import { typeInto, type CodeEditor } from './code-editors.ts'

/**
 * Lets an editor take the keyboard, and reports when the person focuses it. `shownText` names its text, and is
 * undefined until that has loaded.
 */
export function useEditorFocus(editor: CodeEditor | undefined, shownText: string | undefined) {
  const { taskView } = useProvisionedTask()
  useTaskFocus(
    'main',
    editor && shownText,
    () => editor?.focus(),
    text => typeInto(editor!, text),
  )
  useEffect(() => {
    const watch = editor?.onDidFocusEditorWidget(() => {
      // A dialog may only have given the focus back, and the person waits for a terminal.
      if (!isPlaceAwaited()) taskView.setFocusedRegion('main')
    })
    return () => watch?.dispose()
  }, [editor, taskView])
}
