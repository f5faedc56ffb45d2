import { ExternalLink, Globe } from 'lucide-react'
import { observer } from 'mobx-react-lite'

import { rpc } from '../../core/rpc/index.ts'
import { sshConnections } from '../../core/ssh-connections/index.ts'
import { Button, Tooltip, TooltipContent, TooltipTrigger } from '../../core/ui/index.ts'
import { useProvisionedTask } from '../../parts/task-context/index.ts'

/** The task's running development servers. Clicking one opens it in the person's own browser. */
export const DevServerPills = observer(() => {
  const { devServers, workspace } = useProvisionedTask()
  const host = sshConnections.connections.find(({ id }) => id === workspace.sshConnectionId)?.name ?? 'the host'
  if (devServers.urlsOnHost.length > 0) {
    return devServers.urlsOnHost.map(url => (
      <span
        key={url}
        title={`${url} on ${host}. It can't be opened from here.`}
        className="max-w-60 truncate px-2 text-small text-foreground-muted @max-[640px]/titlebar:sr-only"
      >
        {formatUrl(url)} on {host}
      </span>
    ))
  }
  return devServers.urls.map(url => (
    <Tooltip key={url}>
      <TooltipTrigger
        render={
          <Button
            variant="outline"
            size="sm"
            className="border-status-completed/50 text-small"
            onClick={() => void rpc.app.openExternal(url)}
          />
        }
      >
        <Globe className="size-3" />
        <span className="@max-[640px]/titlebar:sr-only">{formatUrl(url)}</span>
        <ExternalLink className="size-3 @max-[640px]/titlebar:hidden" />
      </TooltipTrigger>
      <TooltipContent side="bottom">Dev server running at {url}</TooltipContent>
    </Tooltip>
  ))
})

/** Converts `http://localhost:5173/` to `localhost:5173`. */
function formatUrl(url: string): string {
  return URL.parse(url)?.host ?? url
}
