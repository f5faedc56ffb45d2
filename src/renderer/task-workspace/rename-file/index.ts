import { isWithin } from '#shared/paths.ts'

import { rpc } from '../../core/rpc/index.ts'
import { fileErrorMessage } from '../../stores/files/index.ts'
import type { ProvisionedTask } from '../../stores/tasks/index.ts'

/** Renames or moves a file or a folder of a task. What is open, typed and noted there goes along. */
export async function renameFile(task: ProvisionedTask, from: string, to: string): Promise<void> {
  const { projectId, workspaceId, taskView, draftComments } = task
  const { editorView } = taskView
  // The file itself is gone, or the main process would refuse.
  if (editorView.unsavedPaths.some(path => isWithin(path, to) && !isWithin(path, from)))
    throw new Error('A text of that name was never saved. Save or discard it first.')
  const answer = await rpc.fs.renameFile(projectId, workspaceId, from, to)
  if (!answer.success) throw new Error(fileErrorMessage(answer.error))
  draftComments.moveFiles(from, to)
  await editorView.moveFiles(from, to)
}
