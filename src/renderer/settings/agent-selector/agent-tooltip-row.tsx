/*
 * Wraps a row of the caller's in a hover card with the agent's details. The card's content is the
 * same component that the selector uses, so both show the same facts.
 */
import type { ReactNode } from 'react'

import type { AgentProviderId } from '#shared/agent-catalog/index.ts'

import { HoverCard, HoverCardContent, HoverCardTrigger } from '../../core/ui/index.ts'
import { AgentInfoCard } from './agent-info-card.tsx'

interface AgentTooltipRowProps {
  id: AgentProviderId
  children: ReactNode
  side?: 'left' | 'right' | 'top' | 'bottom'
  align?: 'start' | 'center' | 'end'
}

/** Shows details about an agent while the pointer is over its row. */
export function AgentTooltipRow({ id, children, side = 'right', align = 'start' }: AgentTooltipRowProps) {
  // Both delays are zero, so the card follows the pointer from row to row without a pause. The
  // trigger renders as a `div`, which lets the children contain block elements.
  return (
    <HoverCard>
      <HoverCardTrigger delay={0} closeDelay={0} render={<div />}>
        {children}
      </HoverCardTrigger>
      <HoverCardContent side={side} align={align} className="w-80">
        <AgentInfoCard id={id} />
      </HoverCardContent>
    </HoverCard>
  )
}
