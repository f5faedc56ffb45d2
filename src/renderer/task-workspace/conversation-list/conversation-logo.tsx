import { Bot } from 'lucide-react'

import { cn } from '../../core/ui/index.ts'
import { agentConfig, AgentLogo } from '../../settings/agent-catalog/index.ts'

/** The logo of a conversation's agent. Old conversations may have no agent, or one that no longer exists. */
export function ConversationLogo({ providerId, className }: { providerId: string | null; className?: string }) {
  const agent =
    providerId !== null && Object.hasOwn(agentConfig, providerId) && agentConfig[providerId as keyof typeof agentConfig]
  return agent ? (
    <AgentLogo {...agent} className={className} />
  ) : (
    <Bot aria-hidden className={cn('size-4 shrink-0', className)} />
  )
}
