import type { IssueProviderType } from '#shared/issues.ts'

import { cn } from '../../core/ui/index.ts'
import { ISSUE_PROVIDER_META } from './issue-trackers.ts'

export function ProviderLogo({ provider, className }: { provider: IssueProviderType; className?: string }) {
  const { displayName, logo } = ISSUE_PROVIDER_META[provider]
  return <img src={logo} alt={displayName} className={cn('size-3.5 shrink-0', className)} />
}
