import type { IssueProviderType } from '#shared/issues.ts'
import type { PullRequest } from '#shared/pull-requests.ts'
import type { SshConnectionInfo } from '#shared/ssh.ts'

/** What a dialog is opened with, and what it gives back when it succeeds. */
interface Modal<Args = unknown, Result = void> {
  args: Args
  result: Result
}

type ProjectStrategy = 'local' | 'ssh'
type ProjectMode = 'pick' | 'new' | 'clone'

/** Every dialog that can be opened by its id. Its code registers itself, see `modalRegistry`. */
interface Modals {
  commandPaletteModal: Modal<{ projectId?: string; taskId?: string }>
  taskModal: Modal<{
    projectId?: string
    strategy?: 'from-branch' | 'from-issue' | 'from-pull-request'
    initialPR?: PullRequest
  }>
  addProjectModal: Modal<{ strategy?: ProjectStrategy; mode?: ProjectMode; connectionId?: string }>
  /** Its result is the saved connection's id. */
  addSshConnModal: Modal<{ initialConfig?: SshConnectionInfo }, string>
  changeProjectConnectionModal: Modal<{ projectId: string; currentConnectionId?: string }>
  /** Shows the sign-in to GitHub that is under way, and ends it when it is left. */
  githubDeviceFlowModal: Modal
  confirmActionModal: Modal<{
    title: string
    description: string
    confirmLabel?: string
    variant?: 'default' | 'destructive'
    /** Finds out which work would be lost with it; undefined when none would. */
    findWarning?: () => Promise<string | undefined>
  }>
  createConversationModal: Modal<
    { projectId: string; taskId: string; connectionId?: string },
    { conversationId: string }
  >
  feedbackModal: Modal
  consultingModal: Modal
  createSkillModal: Modal
  addRepositoryModal: Modal
  /** True takes the file as it is now on disk, false keeps the edits. */
  conflictDialog: Modal<{ filePath: string }, boolean>
  copyToProjectModal: Modal<{ sourcePaths: string[]; projectId: string; workspaceId: string }>
  createPrModal: Modal<{ repositoryUrl: string; branchName: string; draft: boolean; workspaceId: string }>
  renameTaskModal: Modal<{ projectId: string; taskId: string; currentName: string }>
  integrationSetupModal: Modal<{ integration: Exclude<IssueProviderType, 'github'> }>
  /** The connections to GitHub and the issue trackers. */
  integrationsModal: Modal
  addRemoteModal: Modal<{ projectId: string; projectName: string; workspaceId: string; branchName: string }>
  saveSnapshotModal: Modal<{ onSave: (name: string) => Promise<void> }>
}

export type ModalId = keyof Modals

/** What opens a dialog. It is closed already when a callback runs, so that the callback may open another. */
export type ModalArgs<K extends ModalId> = Modals[K]['args'] & {
  onSuccess?: (result: Modals[K]['result']) => void
  onClose?: () => void
}

/** What the dialog's component gets: either callback closes the dialog. */
export type ModalProps<K extends ModalId> = Modals[K]['args'] & {
  onSuccess: (result: Modals[K]['result']) => void
  onClose: () => void
}
