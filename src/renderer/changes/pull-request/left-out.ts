import { commitRef } from '#shared/git.ts'
import type { PullRequest } from '#shared/pull-requests.ts'

import { rpc } from '../../core/rpc/index.ts'
import type { ProvisionedTask } from '../../stores/tasks/index.ts'

/** Names the latest work in the task's folder that is not part of its pull request. Undefined if there is none. */
export async function describeLeftOut(pr: PullRequest, task: ProvisionedTask): Promise<string | undefined> {
  const { projectId, workspaceId, workspace, taskView } = task
  const { git } = workspace
  const head = commitRef(pr.headRefOid)
  const log = await rpc.git.getLog(projectId, workspaceId, 1, 0, undefined, undefined, head)
  // If the commit of the pull request is not known here, the branch is compared with its upstream.
  const commits = log.success ? log.data.aheadCount : git.aheadCount
  const typed = taskView.editorView.unsavedPaths.length
  const parts = [
    count(commits, 'commit', 'commits'),
    count(git.changedFileCount, 'file with uncommitted changes', 'files with uncommitted changes'),
    count(typed, 'file with unsaved text', 'files with unsaved text'),
  ].filter(part => part !== undefined)
  return parts.length === 0 ? undefined : `Not in this pull request:\n${parts.join('\n')}`
}

function count(number: number, one: string, many: string): string | undefined {
  return number === 0 ? undefined : `${number.toLocaleString('en')} ${number === 1 ? one : many}`
}
