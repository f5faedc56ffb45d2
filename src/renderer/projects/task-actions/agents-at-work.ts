import { warnOfEndedAgents, warnOfEndedPrograms } from '#shared/agents-at-work.ts'

import { showModal } from '../../core/modal-host/index.ts'
import { rpc } from '../../core/rpc/index.ts'
import { agentStates } from '../../stores/conversations/index.ts'

/** Says which agents and programs would be ended in the middle of their work with these tasks. */
export async function describeWorkToEnd(tasks: Iterable<string>): Promise<string[]> {
  const taskIds = [...tasks]
  const agents = taskIds.reduce((sum, id) => sum + agentStates.inUse(id), 0)
  // Without an answer there is nothing to tell.
  const terminals = taskIds.length === 0 ? [] : await rpc.tasks.findBusyTerminals(taskIds).catch(() => [])
  return [
    ...(agents === 0 ? [] : [warnOfEndedAgents(agents)]),
    ...(terminals.length === 0 ? [] : [warnOfEndedPrograms(terminals)]),
  ]
}

/** Goes on at once if nothing is at work in these tasks. Otherwise asks first, because it would be ended. */
export async function askToEndWork(
  tasks: Iterable<string>,
  question: { title: string; confirmLabel: string },
  goOn: () => unknown,
): Promise<void> {
  const warnings = await describeWorkToEnd(tasks)
  if (warnings.length === 0) {
    await goOn()
    return
  }
  showModal('confirmActionModal', {
    ...question,
    description: warnings.join('\n'),
    variant: 'destructive',
    onSuccess: () => void goOn(),
  })
}
