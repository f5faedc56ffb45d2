import { autorun, makeObservable, observable, runInAction } from 'mobx'

import type { Conversation } from '#shared/conversations.ts'
import type { ProvisionTaskResult, Task } from '#shared/tasks.ts'

import { snapshotRegistry } from '../../core/view-state/index.ts'
import { ConversationManagerStore } from '../conversations/index.ts'
import type { CommitMessage } from '../diff-view/index.ts'
import { DraftCommentsStore, followLines, type DraftCommentsSnapshot } from '../draft-comments/index.ts'
import type { ProjectSettingsStore } from '../project-settings/index.ts'
import type { RepositoryStore } from '../repository/index.ts'
import { TaskViewStore, type SavedTaskView } from '../task-view/index.ts'
import { DevServerStore, TerminalManagerStore } from '../terminals/index.ts'
import { workspaceRegistry, type WorkspaceStore, type WorkspaceTask } from '../workspaces/index.ts'

/** What the person typed for a task and has not used yet, stored under `typed:task:<id>`. */
export interface TypedForTask {
  comments: DraftCommentsSnapshot
  commit: CommitMessage
}

export interface ProvisionedTaskOptions extends ProvisionTaskResult {
  settingsStore: ProjectSettingsStore
  /** The branch that the project's tasks start from. */
  baseRef: string
  savedView?: SavedTaskView
  typed?: Partial<TypedForTask>
  /** If empty, the conversations are loaded when they are first observed. */
  conversations: Conversation[]
}

/** The stores that a task has only while it is live. */
export class ProvisionedTask {
  readonly projectId: string
  readonly taskId: string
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
  readonly #hasBranch: boolean
  readonly #stops: (() => void)[]

  constructor(task: WorkspaceTask, { id: taskId, projectId, taskBranch }: Task, options: ProvisionedTaskOptions) {
    const { path, workspaceId, settingsStore, baseRef, sshConnectionId, isHeldBack } = options
    this.projectId = projectId
    this.taskId = taskId
    this.path = path
    this.workspaceId = workspaceId
    this.#task = task
    this.#hasBranch = taskBranch !== undefined
    this.workspace = workspaceRegistry.acquire(projectId, workspaceId, task, {
      settingsStore,
      baseRef,
      sshConnectionId,
      isHeldBack,
    })
    this.devServers = new DevServerStore(taskId, workspaceId, { isOnHost: sshConnectionId !== undefined })
    this.conversations = new ConversationManagerStore(projectId, taskId, options.conversations)
    this.terminals = new TerminalManagerStore(projectId, taskId)
    this.draftComments = new DraftCommentsStore(taskId, options.typed?.comments)
    const { conversations, terminals, draftComments } = this
    const { git, pr } = this.workspace
    const resources = { conversations, terminals, draftComments, git, pr, projectId, taskId, workspaceId }
    this.taskView = new TaskViewStore(resources, options.savedView)
    const { commit } = this.taskView.diffView
    if (options.typed?.commit) commit.restoreMessage(options.typed.commit)
    conversations.setOnRemoteConversationCreated(this.taskView.tabManager.addConversation)
    makeObservable(this, { lastActiveAt: observable })
    // Registered last, because the restored state counts as saved.
    const getTyped = (): TypedForTask => ({ comments: draftComments.snapshot, commit: commit.message })
    this.#stops = [
      snapshotRegistry.register(`task:${taskId}`, () => this.taskView.snapshot),
      snapshotRegistry.register(`typed:task:${taskId}`, getTyped),
      followLines(draftComments, { projectId, workspaceId }),
      autorun(() => this.workspace.files.addOwnFolders([...this.taskView.editorView.ownFolders])),
    ]
  }

  get repositoryStore(): RepositoryStore {
    return this.workspace.repository
  }

  /**
   * The branch that its pull requests come from. Null for a task in the project's own folder, and while no branch is
   * checked out.
   */
  get requestBranch(): string | null {
    return this.#hasBranch ? this.workspace.git.branchName : null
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
    for (const stop of this.#stops) stop()
    workspaceRegistry.release(this.projectId, this.workspaceId, this.#task)
    this.draftComments.dispose()
    this.taskView.dispose()
    this.conversations.dispose()
    this.terminals.dispose()
  }
}
