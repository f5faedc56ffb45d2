import type { Automation, Webhook } from '#shared/automations.ts'

import { getProjectStore, getRegisteredTaskData, getTaskManagerStore } from '../../stores/app-state/index.ts'

/** Returns why no run of an automation can start on this computer. Call it in an observer. */
export function findRunFault(
  { triggerType, webhookId, projectId, taskId }: Automation,
  webhooks?: readonly Webhook[],
): string | undefined {
  if (triggerType === 'webhook' && webhooks?.every(({ id }) => id !== webhookId)) {
    return 'Its webhook was deleted. Select another one.'
  }
  return findTaskFault(projectId, taskId)
}

export function findTaskFault(projectId: string, taskId: string | null): string | undefined {
  if (!getProjectStore(projectId)) return 'Its project is not on this computer.'
  if (!taskId) return 'It needs a task to run in. Select one.'
  const task = getRegisteredTaskData(projectId, taskId)
  if (task) return task.archivedAt ? `The task "${task.name}" is archived. Select another one.` : undefined
  return getTaskManagerStore(projectId)?.isLoaded ? 'Its task was deleted. Select another one.' : undefined
}
