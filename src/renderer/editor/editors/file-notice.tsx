import { observer } from 'mobx-react-lite'

import { Button } from '../../core/ui/index.ts'
import { useProvisionedTask } from '../../parts/task-context/index.ts'
import { buildMonacoModelPath } from '../../stores/model-addresses/index.ts'
import { modelRegistry, modelStates } from '../../stores/models/index.ts'

/** A line above a file that can be edited, if its text is not the whole truth. */
export const FileNotice = observer(({ path }: { path: string }) => {
  const { tabManager, editorView } = useProvisionedTask().taskView
  const uri = buildMonacoModelPath(tabManager.modelRootPath, path)
  const { readOnlyReasons, conflictUris, goneUris } = modelStates
  const hasConflict = conflictUris.has(uri)
  const isGone = goneUris.has(uri) && modelRegistry.hasText(uri)
  const text =
    readOnlyReasons.get(uri) ??
    (hasConflict
      ? 'This file was changed by others since you typed in it. Their changes are not shown here.'
      : isGone && 'This file is no longer there. Saving writes it again.')
  if (!text) return null
  return (
    // The button for a markdown file's preview lies over the right corner.
    <div
      role="status"
      className="flex shrink-0 items-center gap-3 border-b py-2 pr-40 pl-4 text-small text-foreground-muted"
    >
      <p className="min-w-0 flex-1">{text}</p>
      {hasConflict && (
        <Button variant="outline" size="xs" onClick={() => void editorView.saveFile(path)}>
          Choose a version
        </Button>
      )}
    </div>
  )
})
