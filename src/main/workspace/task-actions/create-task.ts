import { conversationCreatedChannel, gitRefChangedChannel, taskCreationWarningChannel } from '#shared/events.ts'
import type { CreateBranchError } from '#shared/git.ts'
import { err, ok, type Result } from '#shared/result.ts'
import type { CreateTaskError, CreateTaskParams, CreateTaskWarning, ProvisionError, Task } from '#shared/tasks.ts'

import { NOW } from '../../core/db/index.ts'
import { events } from '../../core/events/index.ts'
import { log } from '../../core/log/index.ts'
import { appSettingsService } from '../../core/settings/index.ts'
import { telemetryService } from '../../core/telemetry/index.ts'
import { createConversation } from '../conversations/index.ts'
import { projectManager, type ProjectProvider } from '../projects/index.ts'
import { deleteTask, findTask, formatProvisionTaskError, storeTask, taskManager, taskRemovals } from '../tasks/index.ts'
import { planBranch, type BranchPlan, type NewBranch } from './plan-branch.ts'
import { inPushTurn, isRenamed } from './push-turns.ts'
import { recordLinkedIssue } from './task-changes.ts'

type Creation = Result<{ task: Task }, CreateTaskError>

/** Tasks that were requested and are not stored yet. */
const expected = new Set<string>()

const DELETED = { type: 'provision-failed', message: 'The task was deleted' } as const

/** For a task that is deleted before it is stored. It will then never be stored. */
export function cancelCreation(taskId: string): void {
  expected.delete(taskId)
}

/** Can be repeated with the same id after a failure. */
export async function createTask(params: CreateTaskParams): Promise<Creation> {
  const project = projectManager.getProject(params.projectId)
  if (!project) return err({ type: 'project-not-found', message: 'The project is not open.' })
  const stored = findTask(params.id)
  // Its set-up has failed before. It keeps its branch and its folder, which may hold work.
  if (stored) return beginWork(stored, await taskManager.provisionTask(project, stored, []), params)
  expected.add(params.id)
  try {
    const plan = await planBranch(project, params)
    if (!plan.success) return plan
    if (!expected.has(params.id)) return err(DELETED)
    return await createPlannedTask(project, params, plan.data)
  } finally {
    expected.delete(params.id)
  }
}

async function createPlannedTask(
  project: ProjectProvider,
  params: CreateTaskParams,
  plan: BranchPlan,
): Promise<Creation> {
  // Stored before its branch and folder are created, so that these belong to a known task if the rest is interrupted.
  const task = storeNewTask(params, plan)
  const { newBranch } = plan
  let branch: Result<CreateTaskWarning | undefined, CreateBranchError> | undefined
  const prepareBranch = async ({ publishTo, ...wanted }: NewBranch) => {
    branch = await makeBranch(project, wanted)
    if (!branch.success) throw new Error(branch.error.message)
    if (!findTask(task.id)) throw new Error(DELETED.message)
    if (branch.data) {
      warn(task.projectId, branch.data)
      // The remote may have another default branch now, which nobody watches on an SSH host.
      events.emit(gitRefChangedChannel, { projectId: task.projectId, kind: 'remote-refs' })
    }
    if (publishTo !== undefined) {
      inPushTurn(task.id, () => publishBranch(project, task, publishTo)).catch((error: unknown) =>
        log.warn('Failed to publish the branch of a new task', { taskId: task.id, error: String(error) }),
      )
    }
  }
  const live = await taskManager.provisionTask(project, task, [], newBranch && (() => prepareBranch(newBranch)))
  if (newBranch && branch && !branch.success) {
    forgetTask(task, branch.error)
    const { error } = branch
    return err({ type: 'branch-create-failed', branch: newBranch.name, error, message: error.message })
  }
  return beginWork(task, live, params)
}

async function beginWork(
  task: Task,
  live: Result<unknown, ProvisionError>,
  params: CreateTaskParams,
): Promise<Creation> {
  if (!live.success) return err(mapProvisionError(live.error))
  if (!findTask(task.id)) return err(DELETED)

  const ids = { project_id: task.projectId, task_id: task.id }
  telemetryService.capture('task_provisioned', ids)
  await startInitialConversation(task, params.initialConversation)
  telemetryService.capture('task_created', { ...describeCreation(params), ...ids })
  recordLinkedIssue(task)
  return ok({ task })
}

function storeNewTask(params: CreateTaskParams, plan: BranchPlan): Task {
  const { sourceBranch, taskBranch, pullRequest, isStrangers } = plan
  const { id, projectId, name, initialStatus = 'in_progress', linkedIssue, workspaceProvider } = params
  return storeTask({
    id,
    project_id: projectId,
    name,
    status: initialStatus,
    source_branch: JSON.stringify(sourceBranch),
    task_branch: taskBranch ?? null,
    pull_request: pullRequest ?? null,
    is_strangers: isStrangers,
    linked_issue: linkedIssue ? JSON.stringify(linkedIssue) : null,
    workspace_provider: workspaceProvider ?? null,
    last_interacted_at: NOW,
  })
}

/** Deletes a task whose branch could not be created. There is nothing else of it than its row. */
function forgetTask(task: Task, { type }: CreateBranchError): void {
  deleteTask(task, () => {
    // The branch may exist all the same, if only the host's answer was lost.
    if (type === 'error') taskRemovals.remember(task, 'deleted')
  })
}

async function makeBranch(
  { repository }: ProjectProvider,
  { name, from, commit }: NewBranch,
): Promise<Result<CreateTaskWarning | undefined, CreateBranchError>> {
  if (commit !== undefined) return repository.createBranchAt(name, commit)
  return from.type === 'remote'
    ? repository.createBranch(name, from.branch, true, from.remote.name)
    : repository.createBranch(name, from.branch, false)
}

/** Nobody waits for this, since the remote may not answer. */
async function publishBranch(project: ProjectProvider, task: Task, remote: string): Promise<void> {
  const branch = findTask(task.id)?.taskBranch
  if (branch === undefined) return
  const result = await project.repository.publishBranch(branch, remote)
  if (result.success) return
  if (await isRenamed(task.id, branch)) {
    // It was renamed before git had read it.
    await publishBranch(project, task, remote)
    return
  }
  log.warn('Failed to publish the branch of a new task', { branch, remote, ...result.error })
  warn(task.projectId, { title: `Failed to publish branch "${branch}" to "${remote}"`, message: result.error.message })
}

function warn(projectId: string, warning: CreateTaskWarning): void {
  events.emit(taskCreationWarningChannel, { projectId, warning })
}

async function startInitialConversation(
  { id: taskId, projectId }: Task,
  conversation: CreateTaskParams['initialConversation'],
): Promise<void> {
  if (!conversation) return
  const defaults: Record<string, boolean | undefined> = appSettingsService.get('agentAutoApproveDefaults')
  const autoApprove = conversation.autoApprove ?? defaults[conversation.provider] ?? false
  const params = { ...conversation, projectId, taskId, autoApprove, isInitialConversation: true }
  // A page that was reloaded since does not get the answer to its request.
  events.emit(conversationCreatedChannel, { conversation: await createConversation(params) })
}

function mapProvisionError(error: ProvisionError): CreateTaskError {
  const message = formatProvisionTaskError(error)
  if (error.type === 'timeout')
    return { type: 'provision-timeout', timeoutMs: error.timeout, step: error.step, message }
  return error.type === 'error' ? { type: 'provision-failed', message } : { ...error, message }
}

/** For the optional analytics. */
function describeCreation({ strategy, linkedIssue, initialConversation }: CreateTaskParams): Record<string, unknown> {
  const origins = {
    'from-pull-request': 'pr',
    'no-worktree': 'blank',
    'new-branch': 'branch',
    'checkout-existing': 'branch',
  }
  const origin = origins[strategy.kind]
  return {
    strategy: origin !== 'pr' && linkedIssue ? 'issue' : origin,
    has_initial_prompt: Boolean(initialConversation?.initialPrompt?.trim()),
    has_issue: linkedIssue?.provider ?? 'none',
    provider: initialConversation?.provider ?? null,
  }
}
