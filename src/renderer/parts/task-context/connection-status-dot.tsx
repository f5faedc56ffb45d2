import type { SshConnectionState } from '../../core/ssh-connections/index.ts'
import { cn, Tooltip, TooltipContent, TooltipTrigger } from '../../core/ui/index.ts'

const COLOURS: Record<SshConnectionState, string> = {
  connected: 'bg-status-completed',
  silent: 'bg-status-error',
  connecting: 'bg-accent',
  reconnecting: 'bg-accent',
  disconnected: 'bg-status-error',
  error: 'bg-status-error',
}

/** Shows the state of an SSH connection. Renders nothing for this machine. */
export function ConnectionStatusDot({ state, className }: { state: SshConnectionState | null; className?: string }) {
  if (!state) return null
  const label = state === 'silent' ? 'The host is not answering' : `Connection ${state}`
  return (
    <Tooltip>
      <TooltipTrigger
        render={
          <span
            role="img"
            aria-label={label}
            className={cn('size-1.5 shrink-0 rounded-full', COLOURS[state], className)}
          />
        }
      />
      <TooltipContent>{label}</TooltipContent>
    </Tooltip>
  )
}
