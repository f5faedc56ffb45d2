import { appState } from '../../stores/app-state/index.ts'

/** The projects in the order of the sidebar. Call it in an observer. */
export function listProjects(): { id: string; name: string }[] {
  const projects = appState.sidebar.orderedProjects.filter(({ data }) => data)
  return projects.map(project => ({ id: project.id, name: appState.projects.labelOf(project) }))
}
