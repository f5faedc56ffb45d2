import { GitHubMark } from '../../core/images/index.ts'
import { Button } from '../../core/ui/index.ts'

interface GithubAuthDisclaimerProps {
  /** What GitHub is needed for. */
  purpose: string
  onConnect?: () => void
}

/** Shown instead of a feature that needs GitHub, until the person has connected it. */
export function GithubAuthDisclaimer({ purpose, onConnect }: GithubAuthDisclaimerProps) {
  return (
    <div className="flex flex-col items-center gap-3 rounded-panel border border-dashed border-border-control p-6 text-center">
      <GitHubMark className="size-5 *:size-full" />
      <p className="max-w-72 text-small text-balance text-foreground-muted">
        GitHub is not connected. Connect your account to {purpose}.
      </p>
      {onConnect && (
        <Button variant="outline" size="sm" onClick={onConnect}>
          Connect GitHub
        </Button>
      )}
    </div>
  )
}
