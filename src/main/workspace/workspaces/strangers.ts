import type { TaskWorkspace } from './types.ts'

type Place = Pick<TaskWorkspace, 'id' | 'isStrangers'>

/**
 * The strangers' workspaces in which the person lets the project's commands run. They are forgotten when the program
 * ends, since the stranger may add commits at any time.
 */
const allowed = new Set<string>()

export function allowCommands(workspaceId: string): void {
  allowed.add(workspaceId)
}

/** Call this when the folder of a workspace was created anew: it has none of the person's files, and was never set up. */
export function forgetAllowance(workspaceId: string): void {
  allowed.delete(workspaceId)
}

/** Whether the workspace is a stranger's in which the person has not allowed any commands. */
export function isHeldBack({ id, isStrangers }: Place): boolean {
  return isStrangers && !allowed.has(id)
}
