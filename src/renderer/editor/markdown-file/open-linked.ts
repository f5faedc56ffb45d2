import { rpc } from '../../core/rpc/index.ts'
import type { ProvisionedTask } from '../../stores/tasks/index.ts'
import { showMade } from '../../task-workspace/file-actions/index.ts'

/** Opens a linked file in a tab, and shows a linked folder in the file tree. */
export async function openLinked(task: ProvisionedTask, path: string): Promise<void> {
  const { projectId, workspaceId, workspace, taskView } = task
  taskView.visit('main')
  const node = workspace.files.nodes.get(path)
  if (node?.type === 'directory') {
    taskView.showFolder(path)
    return
  }
  // The tree leaves out some folders, such as the output of tools, until somebody wants to see them.
  const found = node ? undefined : await rpc.fs.statFile(projectId, workspaceId, path).catch(() => undefined)
  if (found?.success && found.data.entry?.type === 'dir') {
    showMade(task, path)
    taskView.showFolder(path)
  } else taskView.tabManager.openFile(path)
}
