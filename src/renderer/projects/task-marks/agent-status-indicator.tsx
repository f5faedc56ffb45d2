import type { AgentStatus, ShownAgentStatus } from '#shared/agent-state.ts'

import { cn, Tooltip, TooltipContent, TooltipTrigger } from '../../core/ui/index.ts'
import { CLISpinner } from './cli-spinner.tsx'

const STATUS_LABELS: Record<ShownAgentStatus, string> = {
  working: 'Agent is working',
  'awaiting-input': 'Agent is awaiting input',
  error: 'Agent error',
  completed: 'Agent completed',
  interrupted: 'Agent was interrupted',
}

/** What a screen reader says after a task's name. */
export const SPOKEN_STATUS: Record<ShownAgentStatus, string> = {
  working: 'at work',
  'awaiting-input': 'waits for you',
  error: 'failed',
  completed: 'done',
  interrupted: 'was interrupted',
}

const DOTS = {
  // Only this status has a ring, because the agent is waiting for the person.
  'awaiting-input': 'bg-status-awaiting ring-3 ring-status-awaiting/22',
  error: 'bg-status-error',
  completed: 'bg-status-completed',
  // Hollow, because nothing has failed, but the work is not done either.
  interrupted: 'border-[1.5px] border-status-error',
}

interface AgentStatusIndicatorProps {
  status: AgentStatus | null
  className?: string
  disableTooltip?: boolean
}

/** Shows an agent's status. The mark has the same size for every status, so that marks in a list are aligned. */
export function AgentStatusIndicator({ status, className, disableTooltip = false }: AgentStatusIndicatorProps) {
  if (!status || status === 'idle') return null
  const label = STATUS_LABELS[status]
  const mark = (
    <span
      role="img"
      aria-label={label}
      className={cn('inline-flex size-6 shrink-0 items-center justify-center', className)}
    >
      {status === 'working' ? <CLISpinner /> : <span className={cn('size-2 rounded-full', DOTS[status])} />}
    </span>
  )
  if (disableTooltip) return mark
  return (
    <Tooltip>
      <TooltipTrigger render={mark} />
      <TooltipContent>{label}</TooltipContent>
    </Tooltip>
  )
}
