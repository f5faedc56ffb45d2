import { createRPCRouter } from '#shared/rpc.ts'

import { dependenciesController } from './agents/dependencies/index.ts'
import { accountController } from './core/account/index.ts'
import { appSettingsController, providerSettingsController } from './core/settings/index.ts'
import { telemetryController } from './core/telemetry/index.ts'
import { updateController } from './core/updates/index.ts'
import { viewStateController } from './core/view-state/index.ts'
import { editorBufferController } from './host/editor-buffers/index.ts'
import { appController } from './host/open-in/index.ts'
import { githubController } from './integrations/github/index.ts'
import { forgejoController, gitlabController } from './integrations/hosted-trackers/index.ts'
import { issueController } from './integrations/issues/index.ts'
import { jiraController } from './integrations/jira/index.ts'
import { featurebaseController, linearController, plainController } from './integrations/keyed-trackers/index.ts'
import { pullRequestController } from './integrations/pull-requests/index.ts'
import { legacyPortController } from './legacy-port/import/index.ts'
import { automationsController } from './library/automations/index.ts'
import { mcpController } from './library/mcp/index.ts'
import { promptLibraryController } from './library/prompts/index.ts'
import { skillsController } from './library/skills/index.ts'
import { filesController } from './requests/files/index.ts'
import { gitController, repositoryController } from './requests/git/index.ts'
import { ptyController } from './requests/pty/index.ts'
import { sshController } from './requests/ssh/index.ts'
import { conversationController, taskController, terminalsController } from './requests/tasks/index.ts'
import { projectController } from './workspace/projects/index.ts'
import { searchController } from './workspace/search/index.ts'

/** Every request that the window can make, as `<namespace>.<method>`. */
export const rpcRouter = createRPCRouter({
  account: accountController,
  app: appController,
  appSettings: appSettingsController,
  providerSettings: providerSettingsController,
  repository: repositoryController,
  fs: filesController,
  pty: ptyController,
  ssh: sshController,
  projects: projectController,
  tasks: taskController,
  conversations: conversationController,
  terminals: terminalsController,
  git: gitController,
  dependencies: dependenciesController,
  editorBuffer: editorBufferController,
  telemetry: telemetryController,
  update: updateController,
  github: githubController,
  issues: issueController,
  gitlab: gitlabController,
  forgejo: forgejoController,
  jira: jiraController,
  linear: linearController,
  plain: plainController,
  featurebase: featurebaseController,
  pullRequests: pullRequestController,
  viewState: viewStateController,
  search: searchController,
  promptLibrary: promptLibraryController,
  mcp: mcpController,
  skills: skillsController,
  automations: automationsController,
  legacyPort: legacyPortController,
})

export type AppRouter = typeof rpcRouter
