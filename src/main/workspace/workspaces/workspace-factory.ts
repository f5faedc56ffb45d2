import type { Task } from '#shared/tasks.ts'

import { LifecycleScriptService } from '../../agents/lifecycle-scripts/index.ts'
import { endWatching } from '../../host/file-watches/index.ts'
import { runAll } from '../lifecycle/index.ts'
import { GitFetchService, GitRepositoryService } from '../repository/index.ts'
import { openFolder, openMachine, type WorkspaceType } from './folder.ts'
import { hasGitHubToken } from './github-token.ts'
import { readProjectSettings } from './project-settings.ts'
import { hasStrangersCommits, isHeldBack, noteVisitor } from './strangers.ts'
import type { EnvFolder, ResolvedEnv } from './task-env.ts'
import { buildTerminalProvider } from './task-providers.ts'
import type { OpenProject } from './types.ts'
import type { WorkspaceFactory } from './workspace-registry.ts'
import { openScripts, runTeardownScript } from './workspace-scripts.ts'

interface Context {
  /** The first task that works in the folder. */
  task: Task
  path: string
  project: OpenProject
  resolveEnv: (folder: EnvFolder) => Promise<ResolvedEnv>
  /** The folder belongs to the project's own repository, for which there are regular fetches already. */
  sharesRepository: boolean
  logPrefix: string
}

export function createWorkspaceFactory(id: string, type: WorkspaceType, context: Context): WorkspaceFactory {
  const { task, path, project, resolveEnv, sharesRepository, logPrefix } = context
  const { projectId, settings } = project
  return async () => {
    const ctx = openMachine(type)
    const { isStrangers } = task
    const place = { projectId, scopeId: id, taskPath: path, isHeldBack: () => isHeldBack({ id, isStrangers }) }
    const mainCheckout = sharesRepository ? project.repoPath : undefined
    const { fs, git } = openFolder(type, path, { mainCheckout, runsHooks: () => !place.isHeldBack() })
    // Anybody can have checked out another branch while the task was closed.
    const noteBranch = async () => {
      const branch = (await git.getCurrentBranch()) ?? task.checkedOutBranch
      await noteVisitor({ id, git }, branch === task.taskBranch ? undefined : branch)
      return hasStrangersCommits({ id, isStrangers })
    }
    const { scripts, ...env } = await resolveEnv({ path, fs, git, isStrangers: noteBranch(), ctx })
    const terminals = buildTerminalProvider(type, { ...place, ctx, ...env })
    const service = new LifecycleScriptService({ projectId, workspaceId: id, terminals })
    const ownScripts = { workspaceId: id, isStrangers, service, scripts, logPrefix }
    const repository = sharesRepository ? project.repository : new GitRepositoryService(git, settings)
    const ownFetchService = sharesRepository ? undefined : new GitFetchService(git, hasGitHubToken, repository)
    return {
      workspace: {
        id,
        path,
        type,
        get isStrangers() {
          return hasStrangersCommits({ id, isStrangers })
        },
        isForStrangers: isStrangers,
        ctx,
        fs,
        git,
        settings: { get: () => readProjectSettings(project) },
        lifecycleService: service,
        repository,
        fetchService: ownFetchService ?? project.gitFetchService,
      },
      start: () => {
        ownFetchService?.start()
        openScripts(ownScripts)
      },
      end: mode =>
        runAll([
          () => ownFetchService?.stop(),
          () => mode === 'terminate' && runTeardownScript(ownScripts),
          () => endWatching(projectId, id),
          () => git.dispose(),
          () => service.dispose(),
        ]),
    }
  }
}
