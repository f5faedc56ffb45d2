import type { AgentEvent } from './agent-event.ts'
import type { AgentCall, ConversationState } from './agent-state.ts'
import type { Conversation } from './conversations.ts'
import type { DependencyState } from './dependencies.ts'
import { defineEvent } from './event-emitter.ts'
import type { ObjectRef } from './git.ts'
import type { GitHubDeviceCode, GitHubUser } from './github.ts'
import type { PullRequest } from './pull-requests.ts'
import type { ChangedSetting } from './settings.ts'
import type { CreateTaskWarning, ProvisionProgress } from './tasks.ts'
import type { DownloadProgress, UpdateInfo } from './updates.ts'

// Every event between the main process and the window. The main process sends them unless a comment says otherwise. The
// topic of an event, if it has one, is named in its comment.

export const deepLinkOpenedChannel = defineEvent<{ url: string }>('deepLink:opened')
export const accountSessionExpiredChannel = defineEvent<Record<string, never>>('account:sessionExpired')
export const accountSessionRefreshedChannel = defineEvent<Record<string, never>>('account:sessionRefreshed')

/** Sent after each change of a setting, whoever made it. */
export const settingChangedChannel = defineEvent<{ key: ChangedSetting }>('setting:changed')

/** Sent every second while typed text can't be stored, and once with `reason` null when everything is stored again. */
export const storageFailureChannel = defineEvent<{ reason: string | null }>('storage:failure')

export const menuOpenSettingsChannel = defineEvent('menu:open-settings')
export const menuCheckForUpdatesChannel = defineEvent('menu:check-for-updates')
export const menuUndoChannel = defineEvent('menu:undo')
export const menuRedoChannel = defineEvent('menu:redo')
export const menuCloseTabChannel = defineEvent('menu:close-tab')

/** Sent by the window. */
export const appUndoChannel = defineEvent('app:undo')
/** Sent by the window. */
export const appRedoChannel = defineEvent('app:redo')
/** Sent by the window, and sent back to it: the focused terminal then pastes the clipboard. */
export const appPasteChannel = defineEvent('app:paste')

/** Sent only for conversations that the window did not create itself. */
export const conversationCreatedChannel = defineEvent<{ conversation: Conversation }>('conversation:created')

/** `call` is set if the person's attention is called. */
export const agentEventChannel = defineEvent<{ event: AgentEvent; appFocused: boolean; call?: AgentCall }>(
  'agent:event',
)
/** Sent after each change, whatever caused it. */
export const agentStateChangedChannel = defineEvent<ConversationState>('agent:state-changed')
/** Sent when an agent can't go on with its work in a conversation. The message is for the person. */
export const agentBeganAnewChannel = defineEvent<{ message: string }>('agent:began-anew')
/** Sent when an agent was not started, because the person has to allow that first. */
export const agentHeldBackChannel = defineEvent<{ projectId: string; taskId: string; conversationId: string }>(
  'agent:held-back',
)
export const agentSessionExitedChannel = defineEvent<{
  sessionId: string
  projectId: string
  conversationId: string
  taskId: string
  exitCode?: number
}>('agent:session-exited')
export const notificationFocusTaskChannel = defineEvent<{ projectId: string; taskId: string; conversationId?: string }>(
  'notification:focus-task',
)

export interface PtyExitInfo {
  exitCode?: number
  signal?: string
}
/** Topic: the session's id. */
export const ptyDataChannel = defineEvent<string>('pty:data')
/** Topic: the session's id. */
export const ptyExitChannel = defineEvent<PtyExitInfo>('pty:exit')
/** Sent by the window: what a terminal answers to its program. Topic: the session's id. */
export const ptyInputChannel = defineEvent<string>('pty:input')

export const taskProvisionProgressChannel = defineEvent<ProvisionProgress>('task:provision-progress')
/** Reports problems with a new or restored task, also after `createTask` has returned. */
export const taskCreationWarningChannel = defineEvent<{ projectId: string; warning: CreateTaskWarning }>(
  'task:creation-warning',
)

/** Sent when a task was deleted but its folder could not be removed. */
export const taskFolderLeftChannel = defineEvent<{
  projectId: string
  taskId: string
  folder: string
  reason: string
}>('task:folder-left')

/** Sent when another branch was checked out in the task's folder, or the one there was renamed. */
export const taskBranchChangedChannel = defineEvent<{ projectId: string; taskId: string; checkedOutBranch: string }>(
  'task:branch-changed',
)

/** A stranger's branch was checked out in a folder of the person's own, or another one after it. */
export const workspaceHeldBackChannel = defineEvent<{ workspaceId: string; isHeldBack: boolean }>('workspace:held-back')

export const dependencyStatusUpdatedChannel = defineEvent<{
  id: string
  state: DependencyState
  /** Absent for this machine. */
  connectionId?: string
}>('dependency:status-updated')

export const hostPreviewEventChannel = defineEvent<
  | { type: 'url'; taskId: string; terminalId: string; url: string }
  | { type: 'exit'; taskId: string; terminalId: string }
>('preview:host:event')

export type SshConnectionEvent = { connectionId: string } & (
  | { type: 'connecting' | 'connected' | 'reconnected' | 'disconnected' | 'reconnect-failed' }
  /** A connected host does not answer, or answers again. */
  | { type: 'silent' | 'answering' }
  | { type: 'error'; errorMessage: string }
  | { type: 'reconnecting'; attempt: number; delayMs: number }
)
export const sshConnectionEventChannel = defineEvent<SshConnectionEvent>('ssh:connection-event')

export interface WatchEvent {
  /** After "missed", everything in the folder can have changed. */
  type: 'create' | 'modify' | 'delete' | 'rename' | 'missed'
  entryType: 'file' | 'directory'
  /** Relative to the watched root, with "/" between names. */
  path: string
  oldPath?: string
}
export const fsWatchEventChannel = defineEvent<{ projectId: string; workspaceId: string; events: WatchEvent[] }>(
  'fs:watch-event',
)
/** The system allows no more file watches, so changes in this workspace are found later or only on request. */
export const fsNoWatchesChannel = defineEvent<{ projectId: string; workspaceId: string }>('fs:no-watches')
export interface GitRefChange {
  projectId: string
  /** Set when the change concerns this workspace only: after a fetch there, or when it is on a machine of its own. */
  workspaceId?: string
  /** "local-refs" is also sent when another branch or commit was checked out in the project's folder. */
  kind: 'local-refs' | 'remote-refs' | 'config'
  /** The branches that changed, if they are known. Their remotes have no address. */
  changedRefs?: ObjectRef[]
}
export const gitRefChangedChannel = defineEvent<GitRefChange>('git:ref-changed')
export interface GitWorkspaceChange {
  projectId: string
  workspaceId: string
  /** "head" means that another commit is checked out than before. */
  kind: 'index' | 'head'
}
export const gitWorkspaceChangedChannel = defineEvent<GitWorkspaceChange>('git:workspace-changed')

/** Sent while the pull requests of a repository are synced, and at the end. */
export interface PrSyncProgress {
  /** The repository's address. */
  remoteUrl: string
  kind: 'full' | 'incremental' | 'single'
  status: 'running' | 'done' | 'error' | 'cancelled'
  synced?: number
  total?: number
  error?: string
}
export const prSyncProgressChannel = defineEvent<PrSyncProgress>('pr:sync-progress')

/** Sent whenever a changed pull request was stored in the database. */
export const prUpdatedChannel = defineEvent<{ prs: PullRequest[] }>('pr:updated')

export const githubAuthDeviceCodeChannel = defineEvent<GitHubDeviceCode>('github:auth:device-code')
export const githubAuthSuccessChannel = defineEvent<{ user: GitHubUser }>('github:auth:success')
export const githubAuthErrorChannel = defineEvent<{ error: 'device_flow_error'; message: string }>('github:auth:error')
/** Sent after each request that GitHub has refused because of the person's token. */
export const githubTokenRefusedChannel = defineEvent('github:token-refused')
export const githubAuthCancelledChannel = defineEvent('github:auth:cancelled')

export const planEventChannel = defineEvent<{
  type: 'write_blocked' | 'remove_blocked'
  root: string
  relPath: string
  message: string
}>('plan:event')

export const updateCheckingChannel = defineEvent('update:checking')
export const updateAvailableChannel = defineEvent<{ version: string; updateInfo: UpdateInfo }>('update:available')
export const updateNotAvailableChannel = defineEvent('update:not-available')
export const updateDownloadingChannel = defineEvent<{ version: string }>('update:downloading')
export const updateProgressChannel = defineEvent<DownloadProgress>('update:progress')
export const updateDownloadedChannel = defineEvent<{ version: string }>('update:downloaded')
export const updateInstallingChannel = defineEvent('update:installing')
export const updateErrorChannel = defineEvent<{ message: string }>('update:error')
