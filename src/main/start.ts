import { errorMessage } from '#shared/error-message.ts'
import { PRODUCT_NAME } from '#shared/product.ts'

import packageJson from '../../package.json' with { type: 'json' }
import { registerUrlScheme, type ShellOptions } from '../shell/index.ts'
import { setTaskResolver } from './agents/conversations/index.ts'
import { localDependencyManager } from './agents/dependencies/index.ts'
import { agentHookService } from './agents/hook-server/index.ts'
import { closeDatabase, initializeDatabase } from './core/db/index.ts'
import { log } from './core/log/index.ts'
import { setupApplicationMenu } from './core/menu/index.ts'
import { registerRPCRouter } from './core/rpc/index.ts'
import { appSettingsService } from './core/settings/index.ts'
import { shell } from './core/shell/index.ts'
import { telemetryService } from './core/telemetry/index.ts'
import { viewStateService } from './core/view-state/index.ts'
import { editorBufferService } from './host/editor-buffers/index.ts'
import { filePageServer } from './host/file-pages/index.ts'
import { setWorkspaceLookup } from './host/file-requests/index.ts'
import { appService } from './host/open-in/index.ts'
import { resolveUserEnv } from './host/shell-env/index.ts'
import { sshConnectionManager } from './host/ssh/index.ts'
import { githubConnectionService } from './integrations/github/index.ts'
import { prQueryService, prSyncScheduler } from './integrations/pull-requests/index.ts'
import { rpcRouter } from './router.ts'
import { gitWatcherRegistry } from './workspace/git-watcher/index.ts'
import { withTimeout } from './workspace/lifecycle/index.ts'
import { projectManager } from './workspace/projects/index.ts'
import { searchService } from './workspace/search/index.ts'
import { setPullRequestLookup } from './workspace/task-requests/index.ts'
import { resolveTask, taskManager } from './workspace/tasks/index.ts'
import { resolveWorkspace, setGitHubTokenLookup } from './workspace/workspaces/index.ts'

export interface StartOptions extends ShellOptions {
  /** The ordered SQL files of the database. */
  migrations: string
  /** The script that starts the program, for links that the system hands over. */
  startScript: string
}

/** Ends the start: the person reads `title` and the message, then the program quits. */
export class StartFailure extends Error {
  readonly title: string

  constructor(title: string, message: string, cause: unknown) {
    super(message, { cause })
    this.title = title
  }

  static of(error: unknown): StartFailure {
    if (error instanceof StartFailure) return error
    return new StartFailure('Start Failed', `${PRODUCT_NAME} could not start.\n\n${errorMessage(error)}`, error)
  }
}

const { version } = packageJson
/** A developer runs the source itself, everybody else what was built of it. */
const isPackaged = !import.meta.filename.endsWith('.ts')
const APP_DETAILS = { version, shellVersion: version, isPackaged }

interface Step {
  run: (options: StartOptions) => unknown
  /** Goes on in the background while the next steps run. */
  background?: true
  /** What the log says when the step fails; the start goes on. A step without it ends the start. */
  warning?: string
}

/**
 * What happens between the claim of the single instance and a window that answers. The browser starts ahead
 * of these steps and loads the page meanwhile; its requests wait for the router.
 */
const START: Step[] = [
  { run: () => resolveUserEnv() },
  { run: initializeStore },
  { run: () => editorBufferService.pruneStale() },
  { run: () => viewStateService.pruneOrphans(), warning: 'view-state: failed to prune orphaned entries' },
  { run: () => telemetryService.initialize({ app: APP_DETAILS }), warning: 'telemetry init failed:' },
  { run: reportFocus },
  { run: () => gitWatcherRegistry.initialize() },
  { run: () => prSyncScheduler.initialize() },
  { run: () => appService.initialize() },
  { run: () => appSettingsService.initialize() },
  { run: () => agentHookService.initialize(), background: true, warning: 'Failed to start agent event service:' },
  { run: lendTasks },
  { run: () => setGitHubTokenLookup(() => githubConnectionService.getToken()) },
  { run: () => setPullRequestLookup((...branch) => prQueryService.getPullRequestsOfBranch(...branch)) },
  { run: () => projectManager.initialize() },
  { run: () => registerRPCRouter(rpcRouter, shell.bridge) },
  { run: () => setupApplicationMenu() },
  { run: claimLinks, background: true, warning: 'Failed to register the tolvan:// links:' },
  { run: () => shell.bridge.open() },
]

/** What happens when the window is open, since it would only slow that down. */
const ONCE_OPEN: Step[] = [
  { run: () => localDependencyManager.probeAll(), background: true, warning: 'Failed to probe dependencies:' },
]

/** Long enough for the tear-down scripts of tasks, which have 10 s. */
const QUIT_PATIENCE_MS = 15_000

/** What happens before the program ends. Each must be harmless for a service that never started. */
const STOP: Step[] = [
  { run: () => telemetryService.capture('app_closed') },
  { run: () => telemetryService.dispose(), warning: 'telemetry dispose failed:' },
  { run: () => agentHookService.dispose() },
  { run: () => filePageServer.dispose() },
  { run: () => prSyncScheduler.dispose() },
  { run: () => gitWatcherRegistry.dispose() },
  { run: () => sshConnectionManager.cutSilentHosts(), background: true, warning: 'Failed to ask the SSH hosts:' },
  {
    run: () => withTimeout(projectManager.dispose(), QUIT_PATIENCE_MS),
    warning: 'Failed to shutdown project manager:',
  },
]

function reportFocus(): void {
  shell.on('focus', () => {
    telemetryService.capture('app_window_focused')
    telemetryService.checkAndReportDailyActiveUser()
  })
  shell.on('blur', () => telemetryService.capture('app_window_unfocused'))
}

/** Some services work in tasks' folders. Tasks are built upon these services, which so cannot import them. */
function lendTasks(): void {
  setTaskResolver(resolveTask)
  setWorkspaceLookup({
    resolveWorkspace,
    getActiveTaskIds: projectId => taskManager.getActiveTaskIds(projectId),
    getWorkspaceId: taskId => taskManager.getWorkspaceId(taskId),
  })
}

/** A program without a screen is a test's: the person's links are none of its business. */
async function claimLinks({ headless, startScript }: StartOptions): Promise<void> {
  if (!headless) await registerUrlScheme([process.execPath, startScript])
}

function initializeStore({ userData, migrations }: StartOptions): void {
  try {
    initializeDatabase({ userDataPath: userData, migrationsPath: migrations })
    searchService.initialize()
  } catch (error) {
    const reason = errorMessage(error)
    const text = `${PRODUCT_NAME} could not start because the database failed to initialize.\n\n${reason}`
    throw new StartFailure('Database Initialization Failed', text, error)
  }
}

/** A person who quits during the start ends it: nothing may start behind what stops. */
const stopping = new AbortController()

export async function start(options: StartOptions): Promise<void> {
  const window = shell.openWindow(options)
  // Its failure is reported below, once; until then it must not count as unhandled.
  window.catch(() => {})
  await runSteps(START, options, stopping.signal)
  await window
  await runSteps(ONCE_OPEN, options, stopping.signal)
}

export async function stop(options: StartOptions): Promise<void> {
  stopping.abort()
  // The person sees the window go at once; what fails to end must not keep the rest from ending.
  const steps = STOP.map(step => ({ warning: 'Failed to stop a service:', ...step }))
  // The page stores what was done and typed in the last moment, also when all else has long ended.
  await Promise.all([shell.close(), runSteps(steps, options)]).finally(closeDatabase)
}

async function runSteps(steps: Step[], options: StartOptions, signal?: AbortSignal): Promise<void> {
  for (const { run, background, warning } of steps) {
    if (signal?.aborted) return
    const done = Promise.resolve()
      .then(() => run(options))
      .catch((error: unknown) => {
        if (!warning) throw error
        log.warn(warning, error)
      })
    if (!background) await done
  }
}
