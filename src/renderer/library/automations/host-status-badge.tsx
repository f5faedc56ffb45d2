import { CircleAlert, CircleCheck, Monitor } from 'lucide-react'

import { useHosts } from './use-automations.ts'

/** Where an automation runs. */
export function HostStatusBadge({ hostId }: { hostId: string | null }) {
  const host = useHosts().data?.find(({ id }) => id === hostId)
  if (hostId !== null && !host) return null
  const { icon, text } = host
    ? {
        icon: host.isOnline ? (
          <CircleCheck className="size-3 text-status-completed" />
        ) : (
          <CircleAlert className="size-3" />
        ),
        text: host.isOnline ? host.name : `${host.name} offline`,
      }
    : { icon: <Monitor className="size-3" />, text: 'Local' }
  return (
    <span className="flex max-w-40 min-w-0 items-center gap-1.5 text-small text-foreground-passive *:first:shrink-0">
      {icon}
      <span className="truncate">{text}</span>
    </span>
  )
}
