import { compareStructural, computed, makeAutoObservable, reaction } from 'mobx'

import type { ProjectManagerStore, ProjectStore } from '../projects/index.ts'
import { registeredTaskData, type TaskStore } from '../tasks/index.ts'
import { compareSidebarTasks, parseSidebarTaskSortBy, type TaskSortBy } from './task-order.ts'

export type SidebarListRow =
  | { kind: 'project'; projectId: string }
  | { kind: 'task'; projectId: string; taskId: string }

export interface PinnedSidebarEntry {
  projectId: string
  taskId: string
}

/** The saved state of the sidebar. It may contain ids of deleted projects and tasks. */
export interface SidebarSnapshot {
  expandedProjectIds: string[]
  projectOrder: string[]
  taskOrderByProject: Record<string, string[]>
  taskSortBy: TaskSortBy
}

/** The projects and tasks in the left sidebar, and their order. */
export class SidebarStore {
  projectOrder: string[] = []
  /** Contains only projects whose tasks the person has reordered. */
  taskOrderByProject: Record<string, string[]> = {}
  readonly expandedProjectIds = new Set<string>()
  taskSortBy: TaskSortBy = 'created-at'
  /** May contain tags that no project has any more. */
  readonly chosenTags = new Set<string>()
  projectTagsMap = new Map<string, string[]>()
  readonly #projects: ProjectManagerStore

  constructor(projects: ProjectManagerStore) {
    this.#projects = projects
    // Compared by content, because most changes of a task do not affect the lists, which then need not be rendered.
    const list = computed({ equals: compareStructural })
    makeAutoObservable(this, { sidebarRows: list, pinnedSidebarEntries: list }, { autoBind: true })
    this.#expandWithFirstTask()
  }

  /** Projects that are being added come first, and those that the person has not ordered come last. */
  get orderedProjects(): ProjectStore[] {
    const place = ({ id, state }: ProjectStore) => {
      if (state === 'unregistered') return -1
      const position = this.projectOrder.indexOf(id)
      return position === -1 ? this.projectOrder.length : position
    }
    return [...this.#projects.projects.values()].toSorted((a, b) => place(a) - place(b) || compareAge(a, b))
  }

  /** The tags of all projects in the sidebar. */
  get tags(): string[] {
    return [...new Set(this.orderedProjects.flatMap(({ id }) => this.projectTagsMap.get(id) ?? []))].toSorted()
  }

  get activeTagFilters(): ReadonlySet<string> {
    return new Set(this.tags.filter(tag => this.chosenTags.has(tag)))
  }

  get filteredOrderedProjects(): ProjectStore[] {
    if (this.activeTagFilters.size === 0) return this.orderedProjects
    return this.orderedProjects.filter(({ id }) =>
      this.projectTagsMap.get(id)?.some(tag => this.activeTagFilters.has(tag)),
    )
  }

  get sidebarRows(): SidebarListRow[] {
    return this.filteredOrderedProjects.flatMap((project): SidebarListRow[] => {
      const projectId = project.id
      const tasks = this.expandedProjectIds.has(projectId) ? visibleTasks(project) : []
      const ordered = this.mergeTaskOrder(projectId, tasks)
      return [
        { kind: 'project', projectId },
        ...ordered.map(({ data }) => ({ kind: 'task', projectId, taskId: data.id }) as const),
      ]
    })
  }

  /** Includes tasks of projects that are collapsed or filtered out. */
  get pinnedSidebarEntries(): PinnedSidebarEntry[] {
    return [...this.#projects.projects.values()]
      .flatMap(project => visibleTasks(project).map(task => ({ projectId: project.id, task })))
      .filter(({ task }) => task.data.isPinned)
      .toSorted((a, b) => this.compareSidebarTasks(a.task, b.task))
      .map(({ projectId, task }) => ({ projectId, taskId: task.data.id }))
  }

  get snapshot(): SidebarSnapshot {
    const { expandedProjectIds, projectOrder, taskOrderByProject, taskSortBy } = this
    return { expandedProjectIds: [...expandedProjectIds], projectOrder, taskOrderByProject, taskSortBy }
  }

  restoreSnapshot({
    expandedProjectIds,
    projectOrder,
    taskOrderByProject,
    taskSortBy,
  }: Partial<SidebarSnapshot>): void {
    if (expandedProjectIds) replace(this.expandedProjectIds, expandedProjectIds)
    if (projectOrder) this.projectOrder = [...projectOrder]
    if (taskOrderByProject) this.taskOrderByProject = { ...taskOrderByProject }
    this.taskSortBy = parseSidebarTaskSortBy(taskSortBy) ?? this.taskSortBy
  }

  expandAllProjects(): void {
    for (const { id } of this.orderedProjects) this.expandedProjectIds.add(id)
  }

  collapseAllProjects(): void {
    this.expandedProjectIds.clear()
  }

  toggleProjectExpanded(projectId: string): void {
    if (!this.expandedProjectIds.delete(projectId)) this.expandedProjectIds.add(projectId)
  }

  ensureProjectExpanded(projectId: string): void {
    this.expandedProjectIds.add(projectId)
  }

  /** Also discards the person's own order of the tasks. */
  applySort(sortBy: TaskSortBy): void {
    this.taskSortBy = sortBy
    this.taskOrderByProject = {}
  }

  setProjectOrder(ids: string[]): void {
    this.projectOrder = ids
  }

  setTaskOrder(projectId: string, orderedIds: string[]): void {
    this.taskOrderByProject[projectId] = orderedIds
  }

  /** Sorts tasks in the person's own order, with newer tasks at the top. */
  mergeTaskOrder(projectId: string, tasks: TaskStore[]): TaskStore[] {
    const order = this.taskOrderByProject[projectId] ?? []
    const byId = new Map(tasks.map(task => [task.data.id, task]))
    const placed = order.flatMap(id => byId.get(id) ?? [])
    const others = tasks.filter(task => !placed.includes(task))
    return [...others.toSorted(this.compareSidebarTasks), ...placed]
  }

  /** Latest first. */
  compareSidebarTasks(a: TaskStore, b: TaskStore): number {
    return compareSidebarTasks(a, b, this.taskSortBy)
  }

  toggleTagFilter(tag: string): void {
    if (!this.chosenTags.delete(tag)) this.chosenTags.add(tag)
  }

  selectAllTags(tags: string[]): void {
    replace(this.chosenTags, tags)
  }

  clearTagFilters(): void {
    this.chosenTags.clear()
  }

  /** Keyed by project id. Projects without tags may be missing. */
  setProjectTagsMap(tags: Record<string, string[]>): void {
    this.projectTagsMap = new Map(Object.entries(tags))
  }

  updateProjectTags(projectId: string, tags: string[]): void {
    this.projectTagsMap.set(projectId, tags)
  }

  /**
   * Expands a project when it gets its first task, but not when its tasks have just been loaded. Runs as long as the
   * window.
   */
  #expandWithFirstTask(): void {
    let before = new Map<string, number>()
    reaction(
      () => new Map([...this.#projects.projects.values()].flatMap(countTasks)),
      counts => {
        for (const [projectId, count] of counts) {
          if (count > 0 && before.get(projectId) === 0) this.ensureProjectExpanded(projectId)
        }
        before = counts
      },
      { equals: compareStructural },
    )
  }
}

/** Latest first. The order of the main process can't be used, because it changes with each edit. */
function compareAge(a: ProjectStore, b: ProjectStore): number {
  const [first, second] = [a.data?.createdAt ?? '', b.data?.createdAt ?? '']
  if (first === second) return a.id < b.id ? -1 : 1
  return first > second ? -1 : 1
}

/** Returns an empty list if the project's tasks have not loaded yet. */
function countTasks(project: ProjectStore): [string, number][] {
  const tasks = project.taskManager
  return tasks?.isLoaded ? [[project.id, tasks.tasks.size]] : []
}

function visibleTasks(project: ProjectStore): TaskStore[] {
  return [...(project.taskManager?.tasks.values() ?? [])].filter(task => !registeredTaskData(task)?.archivedAt)
}

function replace(set: Set<string>, values: string[]): void {
  set.clear()
  for (const value of values) set.add(value)
}
