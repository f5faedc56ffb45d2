import { Globe } from 'lucide-react'
import { observer } from 'mobx-react-lite'

import { Button } from '../../core/ui/index.ts'
import { useProvisionedTask } from '../../parts/task-context/index.ts'
import { openFileInBrowser } from '../file-actions/index.ts'

const BROWSER_VIEWABLE_KINDS = ['html', 'svg', 'json', 'csv']

/** A button over the source of a file that the browser panel can show. Not available for files on an SSH host. */
export const OpenInBrowserOverlay = observer(() => {
  const task = useProvisionedTask()
  const { workspace, taskView } = task
  const file = taskView.tabManager.activeFileEntry
  const isViewable = file !== undefined && BROWSER_VIEWABLE_KINDS.includes(file.fileKind)
  if (!isViewable || workspace.sshConnectionId !== undefined) return null
  return (
    <Button
      variant="outline"
      size="xs"
      // In front of the editor's minimap.
      className="absolute top-2 right-4 z-10"
      onClick={() => void openFileInBrowser(task, file.path)}
    >
      <Globe />
      Open in browser
    </Button>
  )
})
