import { warnOfEndedAgents, warnOfEndedPrograms } from '#shared/agents-at-work.ts'
import { makePtySessionId } from '#shared/pty-session-id.ts'

import { agentStates } from '../../agents/agent-states/index.ts'
import { ptySessionRegistry } from '../../agents/pty/index.ts'
import { findUnstored } from '../../core/background-writes/index.ts'
import { all, db } from '../../core/db/index.ts'
import { shell } from '../../core/shell/index.ts'
import { findBusyTerminals } from '../task-actions/index.ts'
import { taskManager } from '../tasks/index.ts'

interface Options {
  /** What the person is about to do. */
  action?: 'Quit' | 'Restart'
  /** Called before the question is shown, if it is needed. */
  openWindow?: () => Promise<void>
}

let asked: Promise<boolean> | undefined

/**
 * Asks the person before the program ends, if agents at work or programs in terminals would end with it, or if typed text
 * would be lost. Returns whether the program may end. Call this for everything that a person can do by mistake, but not
 * for signals.
 */
export function confirmQuit(options: Options = {}): Promise<boolean> {
  asked ??= ask(options).finally(() => (asked = undefined))
  return asked
}

async function ask({ action = 'Quit', openWindow }: Options): Promise<boolean> {
  const count = countAgentsToEnd()
  const unstored = findUnstored()
  const terminals = await findBusyTerminals()
  if (count === 0 && terminals.length === 0 && unstored === undefined) return true
  await openWindow?.()
  const losses = [
    count > 0 && warnOfEndedAgents(count),
    terminals.length > 0 && warnOfEndedPrograms(terminals),
    unstored !== undefined && `What you typed last can't be stored yet and will be lost (${unstored}).`,
  ]
  const message = { title: `${action} Tolvan?`, text: losses.filter(Boolean).join('\n'), buttons: [action, 'Cancel'] }
  // A person who closes the window instead of answering means it.
  const answer = await shell.showMessage({ ...message, isRisky: true }).catch(() => 0)
  return answer === 0
}

/** Counts the agents at work that nothing keeps running after the end of the program. */
function countAgentsToEnd(): number {
  const busy = agentStates.listInUse()
  if (busy.length === 0) return 0
  const rows = all(db.selectFrom('conversations').select(['id', 'task_id', 'project_id']).where('id', 'in', busy))
  return rows.filter(({ id, task_id: taskId, project_id: projectId }) => {
    const isRunning = ptySessionRegistry.get(makePtySessionId(projectId, taskId, id)) !== undefined
    return isRunning && taskManager.getTask(taskId)?.conversations.survivesQuit === false
  }).length
}
