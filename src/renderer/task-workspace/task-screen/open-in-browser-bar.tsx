import { Globe } from 'lucide-react'
import { observer } from 'mobx-react-lite'

import { Button } from '../../core/ui/index.ts'
import { useProvisionedTask } from '../../parts/task-context/index.ts'
import { openFileInBrowser } from '../file-actions/index.ts'

const BROWSER_VIEWABLE_KINDS = ['html', 'svg', 'json', 'csv']

/** A bar above the source of a file that the browser panel can show. Not available for files on an SSH host. */
export const OpenInBrowserBar = observer(() => {
  const task = useProvisionedTask()
  const { workspace, taskView } = task
  const file = taskView.tabManager.activeFileEntry
  const isViewable = file !== undefined && BROWSER_VIEWABLE_KINDS.includes(file.fileKind)
  if (!isViewable || workspace.sshConnectionId !== undefined) return null
  return (
    <div className="flex h-9 shrink-0 items-center justify-end bg-background-1 pr-2 pl-4">
      <Button variant="outline" size="xs" onClick={() => void openFileInBrowser(task, file.path)}>
        <Globe />
        Open in browser
      </Button>
    </div>
  )
})
