import type { Conversation } from '#shared/conversations.ts'

import type { Row } from '../../core/db/index.ts'

/** The options of a conversation that are stored as JSON in its row. */
type ConversationConfig = Pick<Conversation, 'autoApprove' | 'cwd'>

export function mapConversationRowToConversation(row: Row<'conversations'>, resume = false): Conversation {
  return {
    id: row.id,
    title: row.title,
    taskId: row.task_id,
    projectId: row.project_id,
    providerId: row.provider,
    ...parseConfig(row.config),
    resume,
    lastInteractedAt: row.last_interacted_at,
    isInitialConversation: row.is_initial_conversation === 1,
    automationId: row.automation_id,
  }
}

/** Ignores what cannot be read, since one damaged row must not make the whole list fail. */
function parseConfig(text: string | null): ConversationConfig {
  if (text === null) return {}
  try {
    const { autoApprove, cwd } = JSON.parse(text) as Record<string, unknown>
    return {
      ...(typeof autoApprove === 'boolean' && { autoApprove }),
      ...(typeof cwd === 'string' && { cwd }),
    }
  } catch {
    return {}
  }
}

export function serializeConfig({ autoApprove, cwd }: ConversationConfig): string | null {
  const config = { ...(autoApprove !== undefined && { autoApprove }), ...(cwd && { cwd }) }
  return Object.keys(config).length > 0 ? JSON.stringify(config) : null
}
