import { compareStructural, reaction } from 'mobx'

import { commandRegistry, type Command, type CommandProvider } from '../../core/commands/index.ts'
import { showModal } from '../../core/modal-host/index.ts'
import { navigation, navigationHistory } from '../../core/navigation/index.ts'
import { views } from '../../core/views/index.ts'
import { applyHistoryEntry, getProjectManagerStore } from '../../stores/app-state/index.ts'

/** The commands that are always available. */
export function createAppCommandProvider(): CommandProvider {
  const settings: Command = {
    id: 'app.settings',
    label: 'Open Settings',
    description: 'Open application settings',
    shortcutKey: 'settings',
    group: 'App',
    execute: () => navigation.navigate('settings'),
  }
  const newProject: Command = {
    id: 'app.newProject',
    label: 'New Project',
    description: 'Add a new local or SSH project',
    shortcutKey: 'newProject',
    group: 'App',
    execute: () => showModal('addProjectModal', { strategy: 'local', mode: 'pick' }),
  }
  /** Shown while there are no projects, when there is little else to choose from. */
  const firstSteps: Command[] = [
    {
      id: 'app.cloneProject',
      label: 'Clone from GitHub',
      description: 'Download a project by URL',
      group: 'App',
      execute: () => showModal('addProjectModal', { strategy: 'local', mode: 'clone' }),
    },
    {
      id: 'app.createRepository',
      label: 'Create New Repository',
      description: 'Start a project from a new GitHub repository',
      group: 'App',
      execute: () => showModal('addProjectModal', { strategy: 'local', mode: 'new' }),
    },
  ]
  const newTask = (projectId: string): Command => ({
    id: 'app.newTask',
    label: 'New Task',
    description: 'Create a new task in this project',
    shortcutKey: 'newTask',
    group: 'App',
    execute: () => showModal('taskModal', { projectId }),
  })
  const back = (enabled: boolean): Command => ({
    id: 'app.navigateBack',
    label: 'Go Back',
    description: 'Navigate to the previous location',
    shortcutKey: 'navigateBack',
    group: 'Navigation',
    enabled,
    execute: () => navigationHistory.back(applyHistoryEntry),
  })
  const forward = (enabled: boolean): Command => ({
    id: 'app.navigateForward',
    label: 'Go Forward',
    description: 'Navigate to the next location',
    shortcutKey: 'navigateForward',
    group: 'Navigation',
    enabled,
    execute: () => navigationHistory.forward(applyHistoryEntry),
  })
  return {
    scopeId: 'app',
    getCommands: () => {
      const { projectId } = navigation.place
      const hasProjects = getProjectManagerStore().projects.size > 0
      return [
        settings,
        newProject,
        ...(hasProjects ? [] : firstSteps),
        ...(projectId ? [newTask(projectId)] : []),
        back(navigationHistory.canGoBack),
        forward(navigationHistory.canGoForward),
      ]
    },
  }
}

/** Registers the commands of the view that is shown, and removes them when it is left. */
function followView(): void {
  let shown: CommandProvider | undefined
  reaction(
    () => ({ viewId: navigation.currentViewId, params: navigation.viewParamsStore[navigation.currentViewId] ?? {} }),
    ({ viewId, params }) => {
      if (shown) commandRegistry.unregister(shown.scopeId)
      const provide = views[viewId]?.commandProvider as ((told: object) => CommandProvider) | undefined
      shown = provide?.(params)
      if (shown) commandRegistry.register(shown)
    },
    { fireImmediately: true, equals: compareStructural },
  )
}

/** Call this once, when the window starts. */
export function setupCommands(): void {
  commandRegistry.register(createAppCommandProvider())
  followView()
}
