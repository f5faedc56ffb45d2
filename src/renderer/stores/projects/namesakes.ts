import type { Project } from '#shared/projects.ts'

/** A project's name, and the name of the SSH connection to its machine. */
export interface PlacedProject {
  data: Pick<Project, 'id' | 'name' | 'path'>
  host?: string
}

/**
 * Returns what tells projects of the same name apart, by their ids: the end of each path, from the first folder in which
 * the paths differ, such as "client/app". Projects with a name of their own are left out.
 */
export function findPlaces(projects: PlacedProject[]): ReadonlyMap<string, string> {
  const byName = new Map<string, PlacedProject[]>()
  for (const project of projects) byName.set(project.data.name, [...(byName.get(project.data.name) ?? []), project])
  const places = new Map<string, string>()
  for (const namesakes of byName.values()) {
    if (namesakes.length === 1) continue
    const paths = namesakes.map(({ data }) => data.path.split(/[/\\]/))
    const [first = []] = paths
    const differs = first.findIndex((folder, index) => paths.some(path => path[index] !== folder))
    for (const [index, { data, host }] of namesakes.entries()) {
      const path = paths[index]!
      const end = path.slice(differs === -1 ? -1 : Math.min(differs, path.length - 1)).join('/')
      places.set(data.id, host === undefined ? end : `${host}:${end}`)
    }
  }
  return places
}
