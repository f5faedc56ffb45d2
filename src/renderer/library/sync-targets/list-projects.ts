import { appState } from '../../stores/app-state/index.ts'

interface ListedProject {
  id: string
  name: string
  isOnHost: boolean
}

/** The projects in the order of the sidebar. Call it in an observer. */
export function listProjects(): ListedProject[] {
  return appState.sidebar.orderedProjects.flatMap(project => {
    const { id, data } = project
    return data ? [{ id, name: appState.projects.labelOf(project), isOnHost: data.type === 'ssh' }] : []
  })
}
