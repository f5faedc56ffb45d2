import { reaction } from 'mobx'
import { observer } from 'mobx-react-lite'
import { useEffect, useEffectEvent, useLayoutEffect } from 'react'

import { useProvisionedTask } from '../../parts/task-context/index.ts'
import { buildMonacoModelPath } from '../../stores/model-addresses/index.ts'
import { modelStates, modelRegistry } from '../../stores/models/index.ts'
import { addSaveKeys, codeEditors, EditorPlace, FileNotice, useEditorFocus, useLease } from '../editors/index.ts'

/** Edits the text of an open file. */
export const FileEditor = observer(({ path }: { path: string }) => {
  const { taskView } = useProvisionedTask()
  const borrowed = useLease(codeEditors)
  const { lease } = borrowed
  const uri = buildMonacoModelPath(taskView.tabManager.modelRootPath, path)
  const hasText = modelRegistry.hasText(uri)
  const whyReadOnly = modelStates.readOnlyReasons.get(uri)

  // A layout effect, because a React rendering would show the text one frame later.
  useLayoutEffect(() => {
    if (!lease) return undefined
    const { editor, monaco } = lease
    let detach = () => {}
    const stop = reaction(
      () => modelRegistry.hasText(uri),
      isThere => {
        detach()
        detach = isThere ? modelRegistry.attach(editor, uri, monaco) : () => {}
      },
      { fireImmediately: true },
    )
    return () => {
      stop()
      detach()
    }
  }, [lease, uri])

  useEffect(() => {
    lease?.editor.updateOptions({ readOnly: whyReadOnly !== undefined, ariaLabel: path })
  }, [lease, path, whyReadOnly])
  const save = useEffectEvent(() => void taskView.editorView.saveFile(path))
  const saveAll = useEffectEvent(() => void taskView.editorView.saveAllFiles())
  // Not for each file, because the editor sorts all its keys each time.
  useEffect(() => {
    const keys = lease && addSaveKeys(lease, { save: () => save(), saveAll: () => saveAll() })
    return () => keys?.dispose()
  }, [lease])
  // After that, since what was typed early must not change a file that is only read, and may end with a key that saves.
  useEditorFocus(lease?.editor, hasText ? uri : undefined)

  return (
    <div className="isolate flex size-full flex-col bg-background-1">
      <FileNotice path={path} />
      <div className="min-h-0 flex-1 overflow-hidden">
        <EditorPlace {...borrowed} isLoading={!hasText} />
      </div>
    </div>
  )
})
