/** What an agent may notify about while it waits for the person. Other notifications draw no attention. */
export const ATTENTION_NOTIFICATION_TYPES = ['permission_prompt', 'idle_prompt', 'elicitation_dialog'] as const

export type AttentionNotificationType = (typeof ATTENTION_NOTIFICATION_TYPES)[number]

export function isAttentionNotification(type: string | undefined): type is AttentionNotificationType {
  return (ATTENTION_NOTIFICATION_TYPES as readonly unknown[]).includes(type)
}
