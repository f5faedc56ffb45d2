import { getProvider } from '#shared/agent-catalog/index.ts'
import type { AgentEvent } from '#shared/agent-event.ts'
import type { AgentCall } from '#shared/agent-state.ts'
import type { EventEmitter } from '#shared/event-emitter.ts'
import { notificationFocusTaskChannel } from '#shared/events.ts'

import { db, first } from '../../core/db/index.ts'
import { log } from '../../core/log/index.ts'
import { appSettingsService } from '../../core/settings/index.ts'

/** What reports about agents need of the desktop and the window. */
export interface Surroundings {
  shell: {
    isFocused(): Promise<boolean>
    notify(notification: { title: string; body: string; silent: boolean }): Promise<string>
    focusWindow(): Promise<void>
  }
  events: Pick<EventEmitter, 'emit'>
}

const BODIES: Record<AgentCall, string> = {
  needs_attention: 'Your agent is waiting for input',
  task_complete: 'Your agent has finished working',
}

/** Settles when the person has dealt with the notification, which may be never. */
export async function maybeShowNotification(
  { providerId, projectId, taskId, conversationId }: AgentEvent,
  call: AgentCall,
  { shell, events }: Surroundings,
): Promise<void> {
  try {
    const { enabled, osNotifications } = appSettingsService.get('notifications')
    if (!enabled || !osNotifications) return
    const title = [getProvider(providerId)?.name ?? providerId, getTaskName(taskId)].filter(Boolean).join(' — ')
    // The window plays its own sounds.
    if ((await shell.notify({ title, body: BODIES[call], silent: true })) !== 'clicked') return
    await shell.focusWindow()
    events.emit(notificationFocusTaskChannel, { projectId, taskId, conversationId })
  } catch (error) {
    log.warn('notification: failed to show OS notification', { error: String(error) })
  }
}

function getTaskName(taskId: string): string | undefined {
  return first(db.selectFrom('tasks').select('name').where('id', '=', taskId))?.name
}
