import { Globe } from 'lucide-react'
import { observer } from 'mobx-react-lite'

import { rpc } from '../../core/rpc/index.ts'
import { toastFailure } from '../../core/toast/index.ts'
import { Button } from '../../core/ui/index.ts'
import { useProvisionedTask } from '../../projects/task-context/index.ts'
import { taskParts } from '../task-parts/index.ts'

const BROWSER_VIEWABLE_KINDS = ['html', 'svg', 'json', 'csv']

/** Over the code of a file that the task's own browser can show. The files of an SSH host have no address there. */
export const OpenInBrowserOverlay = observer(() => {
  const { projectId, workspaceId, workspace, taskView } = useProvisionedTask()
  const file = taskView.tabManager.activeFileEntry
  const isViewable = file !== undefined && BROWSER_VIEWABLE_KINDS.includes(file.fileKind)
  if (!isViewable || !taskParts.sidebar.browser || workspace.sshConnectionId !== undefined) return null
  const open = async () => {
    try {
      const answer = await rpc.fs.getPageAddress(projectId, workspaceId, file.path)
      if (!answer.success) throw new Error('message' in answer.error ? answer.error.message : 'Its folder is gone.')
      taskView.openInBrowser(answer.data.url)
    } catch (error) {
      toastFailure('Failed to open the file in the browser', error)
    }
  }
  return (
    <Button variant="outline" size="xs" className="absolute top-2 right-4 z-1" onClick={() => void open()}>
      <Globe />
      Open in browser
    </Button>
  )
})
