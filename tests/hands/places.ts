import type { Sight } from './window-part.ts'

/** What a task shows in its main area or its drawer. Without a part, the one where the person was last. */
interface TaskPlace {
  /** The one on screen by default. */
  task?: string
  /** "file" is the main area too, but only for a file. */
  part?: 'main' | 'drawer' | 'file'
}

/** Where letters may go: into a task, into a field with such a name, or nowhere. */
export type Place = TaskPlace | RegExp | 'nowhere'

export const MAIN: Place = { part: 'main' }
export const DRAWER: Place = { part: 'drawer' }
export const FILE: Place = { part: 'file' }

export const isInTask = (place: Place | undefined): place is TaskPlace =>
  typeof place === 'object' && !(place instanceof RegExp)

/** Returns the name of what is there, such as "agent talk-fix", and undefined while the task still loads. */
export function findPlace(place: Place | undefined, { shown = '', tasks }: Sight): string | undefined {
  if (!isInTask(place)) return 'nowhere'
  const { main, drawer, isInDrawer } = tasks[place.task ?? shown] ?? {}
  if (place.part === 'drawer' || (!place.part && isInDrawer)) return drawer
  return place.part === 'file' && main?.startsWith('agent') ? 'nowhere' : main
}
