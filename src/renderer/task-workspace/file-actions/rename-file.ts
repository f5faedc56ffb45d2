import { isWithin } from '#shared/paths.ts'

import { dataOf, rpc } from '../../core/rpc/index.ts'
import type { ProvisionedTask } from '../../stores/tasks/index.ts'
import { showMoved } from './show-changes.ts'

/** Renames or moves a file or folder of a task. Its tabs, unsaved text and comments are kept. */
export async function renameFile(task: ProvisionedTask, from: string, to: string): Promise<void> {
  const { projectId, workspaceId, taskView, draftComments } = task
  const { editorView } = taskView
  // Unsaved text of a deleted file would be overwritten. The main process can't detect this, because that file no
  // longer exists.
  if (editorView.unsavedPaths.some(path => isWithin(path, to) && !isWithin(path, from)))
    throw new Error('A text of that name was never saved. Save or discard it first.')
  dataOf(await rpc.fs.renameFile(projectId, workspaceId, from, to))
  draftComments.moveFiles(from, to)
  showMoved(task, from, to)
  await editorView.moveFiles(from, to)
}
