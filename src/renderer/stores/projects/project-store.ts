import { makeAutoObservable, observableRef } from 'mobx'

import type { OpenProjectError, Project } from '#shared/projects.ts'
import type { Task } from '#shared/tasks.ts'

import { ProjectSettingsStore } from '../project-settings/index.ts'
import { TaskManagerStore } from '../tasks/index.ts'
import { MountedProject, type ProjectTasks } from './mounted-project.ts'
import type { ProjectViewSnapshot } from './project-view-store.ts'

/** How a project is added: from an existing folder, by cloning a repository, or with a new repository. */
export type ProjectMode = 'pick' | 'clone' | 'new'
export type AdditionPhase = 'creating-repo' | 'cloning' | 'registering' | 'error'
export type OpeningPhase = 'idle' | 'opening' | 'error'

/** A project that is being added ("unregistered"), closed ("unmounted") or open ("mounted"). */
export class ProjectStore {
  state: 'unregistered' | 'unmounted' | 'mounted'
  /** Null while the project is open. */
  phase: AdditionPhase | OpeningPhase | null
  id: string
  name: string
  /** Null while the project is being added. */
  data: Project | null
  readonly mode: ProjectMode | null
  /**
   * With an `errorCode`, this is the path or connection that it refers to. Otherwise it is a message for the person.
   */
  error: string | null = null
  errorCode: Exclude<OpenProjectError['type'], 'error'> | null = null
  mountedProject: MountedProject | null = null
  /** The stores that exist before the project is open. */
  tasks: ProjectTasks | null = null

  constructor(
    state: 'unregistered' | 'unmounted',
    { id, name }: Pick<Project, 'id' | 'name'>,
    data: Project | null,
    phase: AdditionPhase | OpeningPhase,
    mode: ProjectMode | null = null,
  ) {
    this.state = state
    this.id = id
    this.name = name
    this.data = data
    this.phase = phase
    this.mode = mode
    makeAutoObservable(this, { mode: false, mountedProject: observableRef, tasks: observableRef }, { autoBind: true })
  }

  /** Available even if the project is closed or can't be opened. Null until `loadTasks` is called. */
  get taskManager(): TaskManagerStore | null {
    return this.tasks?.taskManager ?? null
  }

  /**
   * Loads the project's tasks, which also works while it is closed. `answer` is a request for them that is already
   * running. `open` must open the project, or reject, when a task is to be provisioned.
   */
  loadTasks(open: () => Promise<void>, answer?: Promise<Task[]>): Promise<void> {
    const { id: projectId, baseRef } = this.data!
    if (!this.tasks) {
      const settings = new ProjectSettingsStore(projectId)
      const taskManager = new TaskManagerStore({ projectId, settingsStore: settings, baseRef, mountProject: open })
      this.tasks = { settings, taskManager }
    }
    return this.tasks.taskManager.loadTasks(answer)
  }

  transitionToMounted(project: Project, savedView?: Partial<ProjectViewSnapshot>): void {
    this.mountedProject = new MountedProject(project, this.tasks!, savedView)
    this.#enter('mounted', project, null)
  }

  transitionToUnmounted(project: Project, phase: OpeningPhase = 'opening'): void {
    if (this.mountedProject) this.dispose()
    this.#enter('unmounted', project, phase)
  }

  fail(error: string | null, errorCode: ProjectStore['errorCode'] = null): void {
    this.phase = 'error'
    this.error = error
    this.errorCode = errorCode
  }

  /** Does not stop any running programs. */
  dispose(): void {
    this.mountedProject?.dispose()
    this.mountedProject = null
    this.tasks?.settings.dispose()
    this.tasks?.taskManager.dispose()
    this.tasks = null
  }

  #enter(state: 'unmounted' | 'mounted', project: Project, phase: OpeningPhase | null): void {
    this.state = state
    this.phase = phase
    this.data = project
    this.id = project.id
    this.name = project.name
    this.error = null
    this.errorCode = null
  }
}

export function createUnregisteredProject(
  id: string,
  name: string,
  phase: AdditionPhase,
  mode: ProjectMode = 'pick',
): ProjectStore {
  return new ProjectStore('unregistered', { id, name }, null, phase, mode)
}

export function createUnmountedProject(project: Project, phase: OpeningPhase = 'opening'): ProjectStore {
  return new ProjectStore('unmounted', project, project, phase)
}

// These functions can be used in MobX observers.

export function isMountedProject(project: ProjectStore): boolean {
  return project.state === 'mounted'
}

export function asMounted(project: ProjectStore | undefined): MountedProject | undefined {
  return project?.mountedProject ?? undefined
}

export function mountedProjectData(project: ProjectStore | undefined): Project | null {
  return asMounted(project)?.data ?? null
}

export function projectDisplayName(project: ProjectStore | undefined): string | undefined {
  return project?.name
}
