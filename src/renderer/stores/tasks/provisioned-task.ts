import { makeObservable, observable, runInAction } from 'mobx'

import type { Conversation } from '#shared/conversations.ts'
import type { ProvisionTaskResult, Task } from '#shared/tasks.ts'

import { snapshotRegistry } from '../../core/view-state/index.ts'
import { ConversationManagerStore } from '../conversations/index.ts'
import { DraftCommentsStore } from '../draft-comments/index.ts'
import type { ProjectSettingsStore } from '../project-settings/index.ts'
import type { RepositoryStore } from '../repository/index.ts'
import { TaskViewStore, type SavedTaskView } from '../task-view/index.ts'
import { DevServerStore, TerminalManagerStore } from '../terminals/index.ts'
import { workspaceRegistry, type WorkspaceStore, type WorkspaceTask } from '../workspaces/index.ts'

export interface ProvisionedTaskOptions extends ProvisionTaskResult {
  settingsStore: ProjectSettingsStore
  /** The branch that the project's tasks start from. */
  baseRef: string
  savedView?: SavedTaskView
  /** If empty, the conversations are loaded when they are first observed. */
  conversations: Conversation[]
}

/** The stores that a task has only while it is live. */
export class ProvisionedTask {
  readonly projectId: string
  readonly taskId: string
  readonly taskBranch: string | undefined
  /** The folder that the task works in. */
  readonly path: string
  readonly workspaceId: string
  /** Shared with the other tasks in that folder. */
  readonly workspace: WorkspaceStore
  readonly devServers: DevServerStore
  readonly conversations: ConversationManagerStore
  readonly terminals: TerminalManagerStore
  readonly draftComments: DraftCommentsStore
  readonly taskView: TaskViewStore
  /** When the task was last in use, in milliseconds since 1970. */
  lastActiveAt = Date.now()
  readonly #task: WorkspaceTask
  readonly #stopSaving: () => void

  constructor(task: WorkspaceTask, { id: taskId, projectId, taskBranch }: Task, options: ProvisionedTaskOptions) {
    const { path, workspaceId, settingsStore, baseRef, sshConnectionId, isHeldBack } = options
    this.projectId = projectId
    this.taskId = taskId
    this.taskBranch = taskBranch
    this.path = path
    this.workspaceId = workspaceId
    this.#task = task
    this.workspace = workspaceRegistry.acquire(projectId, workspaceId, task, {
      settingsStore,
      baseRef,
      sshConnectionId,
      isHeldBack,
    })
    this.devServers = new DevServerStore(taskId, workspaceId)
    this.conversations = new ConversationManagerStore(projectId, taskId, options.conversations)
    this.terminals = new TerminalManagerStore(projectId, taskId)
    this.draftComments = new DraftCommentsStore(taskId)
    const { conversations, terminals } = this
    const { git, pr } = this.workspace
    const resources = { conversations, terminals, git, pr, projectId, taskId, workspaceId }
    this.taskView = new TaskViewStore(resources, options.savedView)
    conversations.setOnRemoteConversationCreated(this.taskView.tabManager.openConversation)
    makeObservable(this, { lastActiveAt: observable })
    // Registered last, because the restored view counts as saved.
    this.#stopSaving = snapshotRegistry.register(`task:${taskId}`, () => this.taskView.snapshot)
  }

  get repositoryStore(): RepositoryStore {
    return this.workspace.repository
  }

  activate(): void {
    this.touch()
    workspaceRegistry.activate(this.projectId, this.workspaceId)
  }

  /** Marks the task as in use, so that it is not torn down soon. */
  touch(): void {
    runInAction(() => {
      this.lastActiveAt = Date.now()
    })
  }

  /** Does not stop any running programs. */
  dispose(): void {
    this.#stopSaving()
    workspaceRegistry.release(this.projectId, this.workspaceId, this.#task)
    this.draftComments.dispose()
    this.taskView.dispose()
    this.conversations.dispose()
    this.terminals.dispose()
  }
}
