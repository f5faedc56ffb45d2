import { Globe } from 'lucide-react'
import { observer } from 'mobx-react-lite'

import { Button } from '../../core/ui/index.ts'
import { useProvisionedTask } from '../../projects/task-context/index.ts'
import { openFileInBrowser } from '../open-file-in-browser/index.ts'
import { taskParts } from '../task-parts/index.ts'

const BROWSER_VIEWABLE_KINDS = ['html', 'svg', 'json', 'csv']

/** Over the code of a file that the task's own browser can show. The files of an SSH host have no address there. */
export const OpenInBrowserOverlay = observer(() => {
  const task = useProvisionedTask()
  const { workspace, taskView } = task
  const file = taskView.tabManager.activeFileEntry
  const isViewable = file !== undefined && BROWSER_VIEWABLE_KINDS.includes(file.fileKind)
  if (!isViewable || !taskParts.sidebar.browser || workspace.sshConnectionId !== undefined) return null
  return (
    <Button
      variant="outline"
      size="xs"
      // Above the editor's map of the file.
      className="absolute top-2 right-4 z-10"
      onClick={() => void openFileInBrowser(task, file.path)}
    >
      <Globe />
      Open in browser
    </Button>
  )
})
