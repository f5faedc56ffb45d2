import { Server } from 'lucide-react'

import { Badge } from '../../core/ui/index.ts'

/** Holds the place of a feature that does not exist yet. */
export function SshConnectionsCard() {
  return (
    <section className="flex flex-col items-center gap-2 rounded-panel border px-6 py-10 text-center">
      <Server className="size-5 text-foreground-passive" />
      <h2 className="flex items-center gap-2 font-medium">
        Remote Servers <Badge variant="secondary">Coming soon</Badge>
      </h2>
      <p className="max-w-100 text-small text-balance text-foreground-passive">
        Connect your VPS or remote server via SSH to run agents 24/7 — no need to keep your local machine on.
      </p>
    </section>
  )
}
