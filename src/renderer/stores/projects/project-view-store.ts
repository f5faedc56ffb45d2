import { makeAutoObservable } from 'mobx'

export type ProjectView = 'tasks' | 'pull-request' | 'settings'
export type TaskListTab = 'active' | 'archived'

/** What is kept of a project's screen, under `project:<id>`. */
export interface ProjectViewSnapshot {
  activeView: ProjectView
  taskViewTab: TaskListTab
}

/** The list of a project's tasks. The search and the selection begin empty whenever the project opens. */
export class ProjectTaskListViewStore {
  tab: TaskListTab = 'active'
  searchQuery = ''
  selectedIds = new Set<string>()

  constructor() {
    makeAutoObservable(this, undefined, { autoBind: true })
  }

  // What is not shown can't be selected.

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

/** What a project's screen shows. */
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
