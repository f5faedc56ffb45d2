import { getProjectStore, getTaskView } from '../../core/app-state/index.ts'
import { showModal } from '../../core/modal-host/index.ts'
import { asMounted } from '../../stores/projects/index.ts'

/** Asks for an agent, and shows its tab as soon as there is one. */
export function startNewConversation(projectId: string, taskId: string): void {
  const project = asMounted(getProjectStore(projectId))?.data
  showModal('createConversationModal', {
    projectId,
    taskId,
    connectionId: project?.type === 'ssh' ? (project.connectionId ?? undefined) : undefined,
    onSuccess: ({ conversationId }) => {
      const taskView = getTaskView(projectId, taskId)
      taskView?.tabManager.openConversation(conversationId)
      taskView?.setFocusedRegion('main')
    },
  })
}
