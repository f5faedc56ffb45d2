import { FileQuestion, FileX2, Globe } from 'lucide-react'
import { observer } from 'mobx-react-lite'
import { useState } from 'react'

import { Button } from '../../core/ui/index.ts'
import { FileNotice, TooLargeNotice } from '../../parts/files/index.ts'
import { useProvisionedTask } from '../../parts/task-context/index.ts'
import { buildMonacoModelPath, toDiskUri } from '../../stores/model-addresses/index.ts'
import { modelStates } from '../../stores/models/index.ts'
import type { FileTabStore } from '../../stores/tabs/index.ts'
import { openFileInBrowser } from '../../task-workspace/file-actions/index.ts'
import { ImageView } from './image-view.tsx'

/** The main area for a file that is not edited as text. */
export const EditorMainPanel = observer(() => {
  const file = useProvisionedTask().taskView.tabManager.activeFileEntry
  return (
    <div className="size-full overflow-hidden bg-background-1">
      {file?.renderer.kind === 'image' && <ImageFile file={file} />}
      {file?.renderer.kind === 'binary' && <BinaryNotice path={file.path} />}
      {file?.renderer.kind === 'too-large' && <TooLargeNotice path={file.path} totalSize={file.totalSize} />}
      {file?.renderer.kind === 'file-error' && <UnreadableText path={file.path} />}
    </div>
  )
})

const ImageFile = observer(({ file: { path, content, failure, isLoading } }: { file: FileTabStore }) => {
  const [broken, setBroken] = useState<string>()
  // An agent may still be writing the file. Its next content is tried again.
  if (content !== '' && content !== broken)
    return <ImageView path={path} source={content} onError={() => setBroken(content)} />
  if (!isLoading) {
    return (
      <FileNotice icon={FileX2} path={path}>
        <p>{failure ?? 'Failed to decode image'}</p>
      </FileNotice>
    )
  }
  return (
    <p role="status" className="flex size-full animate-late items-center justify-center text-foreground-passive">
      Loading…
    </p>
  )
})

function BinaryNotice({ path }: { path: string }) {
  const task = useProvisionedTask()
  const hasBrowser = task.workspace.sshConnectionId === undefined
  return (
    <FileNotice icon={FileQuestion} path={path}>
      <p>{path.slice(path.lastIndexOf('.') + 1).toUpperCase()} file</p>
      <p className="text-foreground-passive">No preview available</p>
      {hasBrowser && (
        <Button variant="outline" size="sm" className="mt-3" onClick={() => void openFileInBrowser(task, path)}>
          <Globe />
          Open in browser
        </Button>
      )}
    </FileNotice>
  )
}

const UnreadableText = observer(({ path }: { path: string }) => {
  const { editorView, tabManager } = useProvisionedTask().taskView
  const reason = modelStates.failures.get(toDiskUri(buildMonacoModelPath(tabManager.modelRootPath, path)))
  return (
    <FileNotice icon={FileX2} path={path}>
      <p>File not found or could not be read</p>
      {reason && <p className="text-foreground-passive">{reason}</p>}
      <Button variant="outline" size="sm" className="mt-3" onClick={() => void editorView.readAgain(path)}>
        Try again
      </Button>
    </FileNotice>
  )
})
