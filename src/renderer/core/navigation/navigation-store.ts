import { makeAutoObservable, observableRef } from 'mobx'

import { askForFocus, stopAsking } from '../focus/index.ts'
import { modalStore } from '../modals/index.ts'
import { captureTelemetry, focusTracker } from '../telemetry/index.ts'
import { navigationHistory } from './history-store.ts'
import type { ViewId, ViewParams } from './views.ts'

/** The analytics event for opening each view. */
export const viewEvents: Record<ViewId, string> = {
  home: 'home_viewed',
  project: 'project_viewed',
  task: 'task_viewed',
  settings: 'settings_viewed',
  skills: 'skills_viewed',
  mcp: 'mcp_viewed',
  automations: 'automations_viewed',
  library: 'library_viewed',
}

type ViewParamsStore = { readonly [V in ViewId]?: Partial<ViewParams[V]> }

interface NavigationSnapshot {
  currentViewId: ViewId
  viewParams: ViewParamsStore
}

/** The view that the window shows, and the parameters of each view. */
export class NavigationStore {
  currentViewId: ViewId = 'home'
  /** Every change replaces the whole object. */
  viewParamsStore: ViewParamsStore = {}
  /** The view that has been rendered. */
  shownViewId: ViewId | undefined = undefined

  constructor() {
    makeAutoObservable(this, { viewParamsStore: observableRef }, { autoBind: true })
  }

  /** Shows a view. Without `params` it keeps its last parameters. */
  navigate<V extends ViewId>(viewId: V, params?: ViewParams[V]): void {
    navigationHistory.push({ kind: 'view', viewId, params: params ?? {} })
    if (viewId !== this.currentViewId) this.#enter(viewId)
    if (params) this.#setParams(viewId, params)
    modalStore.closeModal()
    if (viewId === 'task') askForFocus('task')
    else stopAsking()
  }

  /** Changes a view's parameters without showing the view. An object is merged into the current parameters. */
  updateViewParams<V extends ViewId>(
    viewId: V,
    update: Partial<ViewParams[V]> | ((current: Partial<ViewParams[V]>) => Partial<ViewParams[V]>),
  ): void {
    const current: Partial<ViewParams[V]> = this.viewParamsStore[viewId] ?? {}
    this.#setParams(viewId, typeof update === 'function' ? update(current) : { ...current, ...update })
  }

  /** The current project and task, if the view belongs to any. */
  get place(): { projectId?: string; taskId?: string } {
    const told: { projectId?: string; taskId?: string } = this.viewParamsStore[this.currentViewId] ?? {}
    return { projectId: told.projectId, taskId: told.taskId }
  }

  /** The task whose screen is shown, if any. */
  get shownTask(): { projectId: string; taskId: string } | undefined {
    const { projectId, taskId } = this.viewParamsStore.task ?? {}
    return this.currentViewId === 'task' && projectId && taskId ? { projectId, taskId } : undefined
  }

  get snapshot(): NavigationSnapshot {
    return { currentViewId: this.currentViewId, viewParams: { ...this.viewParamsStore } }
  }

  restoreSnapshot({ currentViewId, viewParams }: Partial<NavigationSnapshot>): void {
    if (currentViewId) this.currentViewId = currentViewId
    if (viewParams) this.viewParamsStore = viewParams
  }

  /** True from a change of the view until the new one has been rendered. */
  get isNavigating(): boolean {
    return this.shownViewId !== undefined && this.shownViewId !== this.currentViewId
  }

  /** Call this with undefined if no view is rendered any more. */
  setShownView(viewId: ViewId | undefined): void {
    this.shownViewId = viewId
  }

  #enter(viewId: ViewId): void {
    const place = viewId === 'task' ? { view: viewId } : { view: viewId, mainPanel: null, focusedRegion: null }
    const move = focusTracker.transition(place, 'navigation')
    captureTelemetry(viewEvents[viewId], { from_view: move?.previous.view ?? null })
    this.currentViewId = viewId
  }

  #setParams<V extends ViewId>(viewId: V, params: Partial<ViewParams[V]>): void {
    this.viewParamsStore = { ...this.viewParamsStore, [viewId]: params }
  }
}

export const navigation = new NavigationStore()
