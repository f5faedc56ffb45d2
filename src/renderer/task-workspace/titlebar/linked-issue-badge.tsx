import type { Issue } from '#shared/issues.ts'

import { rpc } from '../../core/rpc/index.ts'
import { Button, Tooltip, TooltipContent, TooltipPlace } from '../../core/ui/index.ts'
import { ProviderLogo } from '../../settings/integrations/index.ts'

/** Shows the linked issue and opens its page, if it has one. */
export function LinkedIssueBadge({ issue: { provider, identifier, title, url } }: { issue: Issue }) {
  return (
    <Tooltip>
      <TooltipPlace>
        <Button
          variant="ghost"
          size="xs"
          className="font-mono"
          disabled={!url}
          onClick={() => void rpc.app.openExternal(url)}
        >
          <ProviderLogo provider={provider} className="size-3" />
          {identifier}
        </Button>
      </TooltipPlace>
      <TooltipContent side="bottom">{title || identifier}</TooltipContent>
    </Tooltip>
  )
}
