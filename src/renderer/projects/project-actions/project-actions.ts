/*
 * Asks before a project is deleted and warns of what would be lost with it. The dialog gets its
 * warning from describeLosses, which joins the work of the project's tasks with the unsaved text
 * in its files. Deletion starts after the person confirms, and a failure is reported as a toast.
 */
import { showModal } from '../../core/modal-host/index.ts'
import { navigation } from '../../core/navigation/index.ts'
import { rpc } from '../../core/rpc/index.ts'
import { toastFailure } from '../../core/toast/index.ts'
import { getProjectManagerStore, getProjectStore, getTaskManagerStore } from '../../stores/app-state/index.ts'
import { describeWorkToEnd } from '../task-actions/index.ts'

/** Always asks for confirmation, because the project's tasks are deleted too. */
export function askToRemoveProject(projectId: string): void {
  const project = getProjectStore(projectId)
  const name = project?.name ? getProjectManagerStore().labelOf(project) : 'this project'
  showModal('confirmActionModal', {
    title: 'Delete project',
    description: `"${name}" will be deleted. The project folder and worktrees will stay on the filesystem.`,
    confirmLabel: 'Delete',
    variant: 'destructive',
    findWarning: () => describeLosses(projectId),
    onSuccess: () => {
      getProjectManagerStore()
        .deleteProject(projectId)
        .catch((error: unknown) => toastFailure('Failed to delete the project', error))
      // Does not wait for the deletion. A person who is looking at another project stays there.
      if (navigation.place.projectId === projectId) navigation.navigate('home')
    },
  })
}

/** Describes what is lost although the project's files stay. Undefined if there is nothing. */
export async function describeLosses(projectId: string): Promise<string | undefined> {
  // The Set drops files listed more than once and keeps their order, so the first one listed is
  // named and the rest are counted.
  const [file, ...others] = new Set(await rpc.editorBuffer.listUnsavedFiles(projectId))
  const more = others.length === 0 ? '' : ` and ${others.length} other ${others.length === 1 ? 'file' : 'files'}`
  const lines = [
    ...(await describeWorkToEnd(getTaskManagerStore(projectId)?.tasks.keys() ?? [])),
    ...(file === undefined ? [] : [`Text that was typed in ${file}${more} and not saved will be lost.`]),
  ]
  // Without any lines the joined text is empty, which becomes undefined.
  return lines.join('\n') || undefined
}
