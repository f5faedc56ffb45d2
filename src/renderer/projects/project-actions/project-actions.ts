import { showModal } from '../../core/modal-host/index.ts'
import { navigation } from '../../core/navigation/index.ts'
import { toastFailure } from '../../core/toast/index.ts'
import { getProjectManagerStore, getProjectStore } from '../../stores/app-state/index.ts'

/** Always asks for confirmation, because the project's tasks are deleted too. */
export function askToRemoveProject(projectId: string): void {
  const name = getProjectStore(projectId)?.name || 'this project'
  showModal('confirmActionModal', {
    title: 'Delete project',
    description: `"${name}" will be deleted. The project folder and worktrees will stay on the filesystem.`,
    confirmLabel: 'Delete',
    variant: 'destructive',
    onSuccess: () => {
      getProjectManagerStore()
        .deleteProject(projectId)
        .catch((error: unknown) => toastFailure('Failed to delete the project', error))
      if (navigation.place.projectId === projectId) navigation.navigate('home')
    },
  })
}
