import { dataOf, rpc } from '../../core/rpc/index.ts'
import { toastFailure } from '../../core/toast/index.ts'
import type { ProvisionedTask } from '../../stores/tasks/index.ts'

/** Shows a file in the task's browser panel. Not available for files on an SSH host. */
export async function openFileInBrowser(task: ProvisionedTask, path: string): Promise<void> {
  try {
    const { url } = dataOf(await rpc.fs.getPageAddress(task.projectId, task.workspaceId, path))
    task.taskView.openInBrowser(url)
  } catch (error) {
    toastFailure('Failed to open the file in the browser', error)
  }
}
