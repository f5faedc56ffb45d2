import { isWithin } from '#shared/paths.ts'

import { neededExceptions } from '../../stores/files/index.ts'
import type { ProvisionedTask } from '../../stores/tasks/index.ts'

/** Shows a file or folder that the person has just made, even if it is named like the output of tools. */
export function showMade({ workspace, taskView }: ProvisionedTask, path: string): void {
  for (const folder of neededExceptions(path)) taskView.editorView.ownFolders.add(folder)
  workspace.files.refresh(path)
}

/** Shows that the person has just removed a file or folder. */
export function showGone({ workspace, taskView }: ProvisionedTask, path: string): void {
  const { ownFolders } = taskView.editorView
  for (const folder of ownFolders) if (isWithin(folder, path)) ownFolders.delete(folder)
  workspace.files.refresh(path)
}

/** Shows a file or folder under its new path. What was shown in it before is shown there too. */
export function showMoved(task: ProvisionedTask, from: string, to: string): void {
  for (const folder of task.workspace.files.exceptionsIn(from))
    task.taskView.editorView.ownFolders.add(to + folder.slice(from.length))
  showGone(task, from)
  showMade(task, to)
}
