import { setTimeout as delay } from 'node:timers/promises'

import { getDevServers } from '../../agents/terminals/index.ts'
import { all, db } from '../../core/db/index.ts'
import { taskManager } from '../tasks/index.ts'

/**
 * The person waits for the answer, and mostly there is nothing to tell. But a busy machine can take seconds for it, as
 * PowerShell does on Windows, and without it a program would end without a question.
 */
const PATIENCE_MS = 4000

/**
 * Names the terminals in which a program runs that would end with these tasks, or with Tolvan if no tasks are given.
 * Development servers do not count, since they are started again without any loss.
 */
export async function findBusyTerminals(taskIds?: string[]): Promise<string[]> {
  // A silent host must not hide the programs of other machines.
  const late = delay(PATIENCE_MS, false, { ref: false })
  const checks = findTerminals(taskIds).map(async ({ name, isBusy }) =>
    (await Promise.race([isBusy(), late])) ? name : [],
  )
  return (await Promise.all(checks)).flat()
}

interface Candidate {
  name: string
  /** Returns undefined where that is unknown. */
  isBusy: () => Promise<boolean | undefined>
}

function findTerminals(taskIds: string[] | undefined): Candidate[] {
  const stored = db
    .selectFrom('terminals')
    .innerJoin('tasks', 'tasks.id', 'terminals.task_id')
    .select(['terminals.id', 'task_id', 'terminals.name', 'tasks.name as taskName'])
  return all(taskIds ? stored.where('task_id', 'in', taskIds) : stored).flatMap(row => {
    const task = taskManager.getTask(row.task_id)
    const isServer = getDevServers(new Set([row.task_id])).some(({ terminalId }) => terminalId === row.id)
    // Tmux keeps programs when Tolvan ends, but not when their task does.
    if (!task || isServer || (!taskIds && task.conversations.survivesQuit)) return []
    return { name: `"${row.name}" of ${row.taskName}`, isBusy: () => task.terminals.isBusy(row.id) }
  })
}
