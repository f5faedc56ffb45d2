import type { IssueConnectionStatus } from '#shared/issues.ts'
import { createRPCController } from '#shared/rpc.ts'

import type { ClearResult } from '../trackers/index.ts'
import { forgejoApi } from './forgejo.ts'
import { gitlabApi } from './gitlab.ts'
import { HostedTracker, type SaveResult } from './hosted-tracker.ts'

export const gitlabIssueProvider = new HostedTracker(gitlabApi)
export const forgejoIssueProvider = new HostedTracker(forgejoApi)

export const gitlabController = createController(gitlabIssueProvider)
export const forgejoController = createController(forgejoIssueProvider)

function createController(tracker: HostedTracker) {
  return createRPCController({
    saveCredentials: (input: { instanceUrl: string; token: string }): Promise<SaveResult> =>
      tracker.saveCredentials(input),
    clearCredentials: (): ClearResult => tracker.clearCredentials(),
    checkConnection: (): Promise<IssueConnectionStatus> => tracker.checkConnection(),
  })
}
