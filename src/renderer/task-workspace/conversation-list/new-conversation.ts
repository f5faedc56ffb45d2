import { showModal } from '../../core/modal-host/index.ts'
import { getProjectStore, getTaskView } from '../../stores/app-state/index.ts'
import { asMounted } from '../../stores/projects/index.ts'

/** Opens the dialog for a new agent, and then shows the agent's tab. */
export function startNewConversation(projectId: string, taskId: string): void {
  const project = asMounted(getProjectStore(projectId))?.data
  showModal('createConversationModal', {
    projectId,
    taskId,
    connectionId: project?.type === 'ssh' ? (project.connectionId ?? undefined) : undefined,
    onSuccess: ({ conversationId }) => {
      const taskView = getTaskView(projectId, taskId)
      taskView?.tabManager.openConversation(conversationId)
      taskView?.visit('main')
    },
  })
}
