import { appState } from '../../stores/app-state/index.ts'
import { projectDisplayName } from '../../stores/projects/index.ts'

/** The person's projects. Call it in an observer. */
export function listProjects(): { id: string; name: string }[] {
  const projects = [...appState.projects.projects.values()].filter(({ data }) => data)
  return projects.map(project => ({ id: project.id, name: projectDisplayName(project) ?? project.id }))
}
