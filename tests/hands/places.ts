import type { Sight } from './window-part.ts'

/** What a task shows in its main area or its drawer. Without a part, the one where the person was last. */
interface TaskPlace {
  /** The one on screen by default. */
  task?: string
  /** For a task that is being created: all others. */
  others?: string[]
  /** For a terminal that is being created: those that the drawer has shown before. */
  earlier?: string[]
  /** "file" is the main area too, but only for a file. */
  part?: 'main' | 'drawer' | 'file'
}

/** Where letters may go: into a task, into a field with such a name, into an embedded page, or nowhere. */
export type Place = TaskPlace | RegExp | 'page' | 'nowhere'

export const MAIN: Place = { part: 'main' }
export const DRAWER: Place = { part: 'drawer' }
export const FILE: Place = { part: 'file' }

export const isInTask = (place: Place | undefined): place is TaskPlace =>
  typeof place === 'object' && !(place instanceof RegExp)

/** Returns the name of what is there, such as "agent talk-fix", and undefined while the task still loads. */
export function findPlace(place: Place | undefined, { shown = '', tasks }: Sight): string | undefined {
  if (!isInTask(place)) return place === 'page' ? place : 'nowhere'
  const { task = shown, others } = place
  const id = others ? Object.keys(tasks).find(each => !others.includes(each)) : task
  const { main, drawer, isInDrawer } = tasks[id ?? ''] ?? {}
  if (drawer && place.earlier?.includes(drawer)) return undefined
  if (place.part === 'drawer' || (!place.part && isInDrawer)) return drawer
  return place.part === 'file' && main?.startsWith('agent') ? 'nowhere' : main
}
