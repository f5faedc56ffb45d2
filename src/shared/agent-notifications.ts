/** Notifications that mean that an agent is waiting for the person. All others are ignored. */
export const ATTENTION_NOTIFICATION_TYPES = ['permission_prompt', 'idle_prompt', 'elicitation_dialog'] as const

export type AttentionNotificationType = (typeof ATTENTION_NOTIFICATION_TYPES)[number]

export function isAttentionNotification(type: string | undefined): type is AttentionNotificationType {
  return (ATTENTION_NOTIFICATION_TYPES as readonly unknown[]).includes(type)
}
