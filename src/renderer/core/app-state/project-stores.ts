import type { Project } from '#shared/projects.ts'
import type { Task } from '#shared/tasks.ts'

// What the window's core needs of the stores for projects and tasks.

export interface ProjectManagerStore {
  readonly projects: ReadonlyMap<string, ProjectStore>
  /** Loads the list of projects, once, and begins to open them. */
  load(): Promise<void>
}

export interface SidebarStore {
  readonly snapshot: object
  restoreSnapshot(snapshot: object): void
  expandAllProjects(): void
}

export interface ProjectStore {
  readonly name: string
  readonly mountedProject: MountedProject | null
}

/** A project that is open in the window. */
export interface MountedProject {
  readonly data: Project
  readonly repository: object
  readonly settings: object
  readonly prSync: object
  readonly taskManager: { readonly tasks: ReadonlyMap<string, TaskStore> }
}

export interface TaskStore {
  readonly state: 'unregistered' | 'unprovisioned' | 'provisioned'
  /** While a task is still being made, only what was asked for. */
  readonly data: Task | Pick<Task, 'id' | 'name'>
  readonly provisionedTask: ProvisionedTask | null
}

/** A task that is ready to work in. */
export interface ProvisionedTask {
  readonly taskView: {
    readonly tabManager: {
      readonly resolvedTabs: readonly { kind: string; tabId: string; conversationId?: string }[]
      setActiveTab(tabId: string): void
      openConversation(conversationId: string): void
    }
  }
  readonly workspace: { readonly git: object }
  readonly conversations: { readonly taskStatus: string | null }
}
