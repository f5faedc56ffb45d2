import { Bot } from 'lucide-react'

import { cn } from '../../core/ui/index.ts'
import { agentConfig, AgentLogo } from '../../settings/agent-catalog/index.ts'

/** Of a conversation's agent. Old conversations can lack one, or have one that is no longer offered. */
export function ConversationLogo({ providerId, className }: { providerId: string | null; className?: string }) {
  const agent =
    providerId !== null && Object.hasOwn(agentConfig, providerId) && agentConfig[providerId as keyof typeof agentConfig]
  return agent ? (
    <AgentLogo {...agent} className={className} />
  ) : (
    <Bot aria-hidden className={cn('size-4 shrink-0', className)} />
  )
}
