import type { AgentProviderId } from '#shared/agent-catalog/index.ts'
import type { Automation } from '#shared/automations.ts'
import type { IssueProviderType } from '#shared/issues.ts'
import type { McpCatalogEntry, McpServer } from '#shared/mcp.ts'
import type { PromptLibraryPrompt } from '#shared/prompts.ts'
import type { PullRequest } from '#shared/pull-requests.ts'
import type { SshConnectionInfo } from '#shared/ssh.ts'

/** The arguments of a dialog, and the result that it returns on success. */
interface Modal<Args = unknown, Result = void> {
  args: Args
  result: Result
}

type ProjectStrategy = 'local' | 'ssh'
type ProjectMode = 'pick' | 'new' | 'clone'

/** Every dialog that can be opened by its id. See `modalRegistry` for the components. */
interface Modals {
  commandPaletteModal: Modal<{ projectId?: string; taskId?: string }>
  taskModal: Modal<{
    projectId?: string
    strategy?: 'from-branch' | 'from-issue' | 'from-pull-request'
    initialPR?: PullRequest
  }>
  addProjectModal: Modal<{
    strategy?: ProjectStrategy
    mode?: ProjectMode
    connectionId?: string
    /** The id of a project that could not be added. The dialog has all that was typed for it. */
    failedProjectId?: string
  }>
  /** The result is the id of the saved connection. */
  addSshConnModal: Modal<{ initialConfig?: SshConnectionInfo }, string>
  changeProjectConnectionModal: Modal<{ projectId: string; currentConnectionId?: string }>
  /** Shows the progress of signing in to GitHub. Closing it cancels the sign-in. */
  githubDeviceFlowModal: Modal
  confirmActionModal: Modal<{
    title: string
    description: string
    confirmLabel?: string
    cancelLabel?: string
    variant?: 'default' | 'destructive'
    /** The language of the texts, if it is not English. */
    lang?: string
    /** Runs before the dialog closes. If it fails, the dialog stays open and shows why. */
    work?: () => Promise<unknown>
    /** Returns a warning about work that would be lost, or undefined if there is none. */
    findWarning?: () => Promise<string | undefined>
  }>
  createConversationModal: Modal<
    { projectId: string; taskId: string; connectionId?: string },
    { conversationId: string }
  >
  feedbackModal: Modal
  consultingModal: Modal
  /** The result is the trimmed texts. */
  promptModal: Modal<{ entry?: PromptLibraryPrompt }, Omit<PromptLibraryPrompt, 'id'>>
  /** Adds or changes an MCP server. The result is the saved server. */
  mcpServerModal: Modal<
    {
      mode:
        | { type: 'add-custom' }
        | { type: 'add-catalog'; entry: McpCatalogEntry }
        | { type: 'edit'; server: McpServer }
      /** All servers that the person has. */
      installed: McpServer[]
      /** Throws if the server could not be saved, after it has shown why. */
      onSave: (server: McpServer) => Promise<void>
      /** Asks first. `onRemoved` is called if the person agrees. */
      onRemove: (server: McpServer, onRemoved: () => void) => void
    },
    McpServer
  >
  /** Shows a skill, which can be installed there and given to agents and projects. */
  skillModal: Modal<{ skillId: string }>
  /** Creates an automation, or changes one. */
  automationModal: Modal<{
    automation?: Automation
    onViewHistory: () => void
    onGoToWebhooks: () => void
  }>
  /** Creates a webhook. */
  webhookModal: Modal
  createSkillModal: Modal
  addRepositoryModal: Modal
  /** The result is true to load the file from disk, and false to keep the edits. */
  conflictDialog: Modal<{ filePath: string }, boolean>
  copyToProjectModal: Modal<{ sourcePaths: string[]; projectId: string; workspaceId: string }>
  createPrModal: Modal<{ projectId: string; taskId: string; workspaceId: string; branchName: string; draft: boolean }>
  renameTaskModal: Modal<{ projectId: string; taskId: string; currentName: string }>
  integrationSetupModal: Modal<{ integration: Exclude<IssueProviderType, 'github'> }>
  /** The connections to GitHub and the issue trackers. */
  integrationsModal: Modal
  addRemoteModal: Modal<{
    projectId: string
    projectName: string
    workspaceId: string
    branchName: string
    /** The branch that the task started from. */
    sourceBranch?: string
  }>
  /** How an agent is started. */
  customCommandModal: Modal<{ providerId: AgentProviderId }>
  saveSnapshotModal: Modal<{ onSave: (name: string) => Promise<void> }>
}

export type ModalId = keyof Modals

/**
 * The arguments of `showModal`. The dialog is closed before a callback runs, so that the callback can open another one.
 */
export type ModalArgs<K extends ModalId> = Modals[K]['args'] & {
  onSuccess?: (result: Modals[K]['result']) => void
  onClose?: () => void
}

/** The props of the dialog's component. Calling either callback closes the dialog. */
export type ModalProps<K extends ModalId> = Modals[K]['args'] & {
  onSuccess: (result: Modals[K]['result']) => void
  onClose: () => void
}
