import type { Conversation } from '#shared/conversations.ts'

import { HookBus } from '../../core/hooks/index.ts'

export interface ConversationEvents {
  'conversation:created': (conversation: Conversation) => void
  'conversation:renamed': (conversationId: string, projectId: string, taskId: string, title: string) => void
  'conversation:deleted': (conversationId: string, projectId: string, taskId: string) => void
}

export const conversationEvents = new HookBus<ConversationEvents>('ConversationEvents')
