/*
 * Announces changes to task rows: listeners get the whole task after creation or update, but only
 * ids after archiving or deletion.
 */
import type { Task } from '#shared/tasks.ts'

import { HookBus } from '../../core/hooks/index.ts'

export interface TaskEvents {
  'task:created': (task: Task) => void
  'task:updated': (task: Task) => void
  'task:archived': (taskId: string, projectId: string) => void
  'task:deleted': (taskId: string, projectId: string) => void
}

export const taskEvents = new HookBus<TaskEvents>('TaskEvents')
