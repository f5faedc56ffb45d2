import { observer } from 'mobx-react-lite'

import { GitHubMark } from '../../core/images/index.ts'
import { Button } from '../../core/ui/index.ts'
import { githubConnection as github } from '../../settings/github-connection/index.ts'

/** Shown instead of a feature that needs GitHub, until the person has connected it. `purpose` is what it is needed for. */
export const GithubAuthDisclaimer = observer(({ purpose }: { purpose: string }) => (
  <div className="flex flex-col items-center gap-3 rounded-panel border border-dashed border-border-control p-6 text-center">
    <GitHubMark className="size-5 *:size-full" />
    <p className="max-w-72 text-small text-balance text-foreground-muted">
      {github.isRefused ? 'GitHub does not accept your sign-in any more.' : 'GitHub is not connected.'} Connect your
      account to {purpose}.
    </p>
    <Button variant="outline" size="sm" onClick={() => void github.handleGithubConnect()}>
      Connect GitHub
    </Button>
  </div>
))
