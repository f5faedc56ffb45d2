import type { TaskWorkspace } from './types.ts'

type Place = Pick<TaskWorkspace, 'id' | 'isStrangers'>

/**
 * The strangers' workspaces in which the person lets the project's commands run. They are forgotten when the program
 * ends, since the stranger may add commits at any time.
 */
const allowed = new Set<string>()

/** The person's own workspaces in which a stranger's branch is checked out at the moment. */
const visited = new Set<string>()

export function noteVisit(workspaceId: string, isStrangers: boolean): void {
  if (isStrangers) visited.add(workspaceId)
  else visited.delete(workspaceId)
}

export function allowCommands(workspaceId: string): void {
  allowed.add(workspaceId)
}

/** Call this when the folder of a workspace was created anew: it has none of the person's files, and was never set up. */
export function forgetAllowance(workspaceId: string): void {
  allowed.delete(workspaceId)
}

/** Whether a stranger's commits are checked out in the workspace, and the person has not allowed any commands there. */
export function isHeldBack({ id, isStrangers }: Place): boolean {
  return (isStrangers || visited.has(id)) && !allowed.has(id)
}
