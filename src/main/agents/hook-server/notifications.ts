import { getProvider } from '#shared/agent-catalog/index.ts'
import { isAttentionNotification } from '#shared/agent-notifications.ts'
import type { EventEmitter } from '#shared/event-emitter.ts'
import { type AgentEvent, notificationFocusTaskChannel } from '#shared/events.ts'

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

export function getNotificationBody({ type, payload }: AgentEvent): string | undefined {
  if (type === 'stop') return 'Your agent has finished working'
  if (type === 'notification' && isAttentionNotification(payload.notificationType)) {
    return 'Your agent is waiting for input'
  }
  return undefined
}

/** Settles when the person has dealt with the notification, which may be never. */
export async function maybeShowNotification(
  event: AgentEvent,
  appFocused: boolean,
  { shell, events }: Surroundings,
): Promise<void> {
  try {
    const { enabled, osNotifications } = appSettingsService.get('notifications')
    const body = getNotificationBody(event)
    if (!enabled || !osNotifications || appFocused || !body) return

    const { providerId, projectId, taskId, conversationId } = event
    const title = [getProvider(providerId)?.name ?? providerId, getTaskName(taskId)].filter(Boolean).join(' — ')
    // The window plays its own sounds.
    if ((await shell.notify({ title, body, silent: true })) !== 'clicked') return
    await shell.focusWindow()
    events.emit(notificationFocusTaskChannel, { projectId, taskId, conversationId })
  } catch (error) {
    log.warn('notification: failed to show OS notification', { error: String(error) })
  }
}

function getTaskName(taskId: string): string | undefined {
  return first(db.selectFrom('tasks').select('name').where('id', '=', taskId))?.name
}
