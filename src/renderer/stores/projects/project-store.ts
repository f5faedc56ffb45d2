import { makeAutoObservable, observableRef } from 'mobx'

import type { OpenProjectError, Project } from '#shared/projects.ts'
import type { Task } from '#shared/tasks.ts'

import { ProjectSettingsStore } from '../project-settings/index.ts'
import { TaskManagerStore } from '../tasks/index.ts'
import type { AdditionPhase, ProjectAddition } from './add-project.ts'
import { MountedProject, type ProjectTasks } from './mounted-project.ts'
import type { ProjectViewSnapshot } from './project-view-store.ts'

type OpeningPhase = 'idle' | 'opening'

interface Failed {
  phase: 'error'
  failure: OpenProjectError
}

/** A project that is being added ("unregistered"), closed ("unmounted") or open ("mounted"). */
type ProjectLife =
  | ({ state: 'unregistered'; name: string } & ({ phase: AdditionPhase } | Failed))
  | ({ state: 'unmounted'; data: Project } & ({ phase: OpeningPhase } | Failed))
  | { state: 'mounted'; data: Project; phase: null; mountedProject: MountedProject }

export class ProjectStore {
  life: ProjectLife
  readonly id: string
  /** Null for a project that was loaded. */
  readonly addition: ProjectAddition | null
  /** The stores that exist before the project is open. */
  tasks: ProjectTasks | null = null

  constructor(id: string, life: ProjectLife, addition: ProjectAddition | null = null) {
    this.id = id
    this.life = life
    this.addition = addition
    makeAutoObservable(
      this,
      { id: false, addition: false, life: observableRef, tasks: observableRef },
      { autoBind: true },
    )
  }

  get state(): ProjectLife['state'] {
    return this.life.state
  }

  /** Null while the project is open. */
  get phase(): ProjectLife['phase'] {
    return this.life.phase
  }

  /** Null while the project is being added. */
  get data(): Project | null {
    return this.life.state === 'unregistered' ? null : this.life.data
  }

  get name(): string {
    return this.life.state === 'unregistered' ? this.life.name : this.life.data.name
  }

  /** Why the project could not be added or opened. */
  get failure(): OpenProjectError | null {
    return this.life.phase === 'error' ? this.life.failure : null
  }

  get mountedProject(): MountedProject | null {
    return this.life.state === 'mounted' ? this.life.mountedProject : null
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

  transitionToMounted(data: Project, savedView?: Partial<ProjectViewSnapshot>): void {
    const mountedProject = new MountedProject(data, this.tasks!, savedView)
    this.life = { state: 'mounted', data, phase: null, mountedProject }
  }

  transitionToUnmounted(data: Project, phase: OpeningPhase = 'opening'): void {
    if (this.mountedProject) this.dispose()
    this.life = { state: 'unmounted', data, phase }
  }

  fail(failure: OpenProjectError): void {
    if (this.life.state !== 'mounted') this.life = { ...this.life, phase: 'error', failure }
  }

  /** Shows a change that has been stored. */
  changeMeta(change: Partial<Pick<Project, 'name' | 'description' | 'logo'>>): void {
    if (this.life.state !== 'unregistered') this.life = { ...this.life, data: { ...this.life.data, ...change } }
  }

  /** Does not stop any running programs. */
  dispose(): void {
    if (this.life.state === 'mounted') {
      this.life.mountedProject.dispose()
      this.life = { state: 'unmounted', data: this.life.data, phase: 'idle' }
    }
    this.tasks?.settings.dispose()
    this.tasks?.taskManager.dispose()
    this.tasks = null
  }
}

export function createUnregisteredProject(
  id: string,
  name: string,
  phase: AdditionPhase,
  addition: ProjectAddition | null = null,
): ProjectStore {
  return new ProjectStore(id, { state: 'unregistered', name, phase }, addition)
}

export function createUnmountedProject(project: Project, phase: OpeningPhase = 'opening'): ProjectStore {
  return new ProjectStore(project.id, { state: 'unmounted', data: project, phase })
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
