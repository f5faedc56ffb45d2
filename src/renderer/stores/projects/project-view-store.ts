import { makeAutoObservable } from 'mobx'

export type ProjectView = 'tasks' | 'pull-request' | 'settings'
export type TaskListTab = 'active' | 'archived'

/** The saved state of a project's screen, stored under `project:<id>`. */
export interface ProjectViewSnapshot {
  activeView: ProjectView
  taskViewTab: TaskListTab
}

/** The list of a project's tasks. The search and the selection are not saved. */
export class ProjectTaskListViewStore {
  tab: TaskListTab = 'active'
  searchQuery = ''
  selectedIds = new Set<string>()

  constructor() {
    makeAutoObservable(this, undefined, { autoBind: true })
  }

  // Tasks of the other tab are no longer visible, so they must not stay selected.

  setTab(tab: TaskListTab): void {
    if (tab !== this.tab) this.selectedIds.clear()
    this.tab = tab
  }

  setSearchQuery(query: string): void {
    this.searchQuery = query
    this.selectedIds.clear()
  }

  setSelectedIds(ids: Iterable<string>): void {
    this.selectedIds = new Set(ids)
  }

  toggleSelect(id: string): void {
    if (!this.selectedIds.delete(id)) this.selectedIds.add(id)
  }
}

/** The state of a project's screen. */
export class ProjectViewStore {
  activeView: ProjectView = 'tasks'
  readonly taskView = new ProjectTaskListViewStore()

  constructor() {
    makeAutoObservable(this, { taskView: false }, { autoBind: true })
  }

  setProjectView(view: ProjectView): void {
    this.activeView = view
  }

  get snapshot(): ProjectViewSnapshot {
    return { activeView: this.activeView, taskViewTab: this.taskView.tab }
  }

  restoreSnapshot({ activeView, taskViewTab }: Partial<ProjectViewSnapshot>): void {
    if (activeView) this.activeView = activeView
    if (taskViewTab) this.taskView.setTab(taskViewTab)
  }
}
