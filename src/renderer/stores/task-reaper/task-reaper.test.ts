/*
 * Sets up nine live tasks, each with at most one sign of use, and runs two sweeps of a TaskReaper
 * over them. The first has only a limit on the number of tasks and tears down those without such a
 * sign. The second adds an idle limit and checks the cutoff that is given to `restRuns`.
 */
import { runInAction } from 'mobx'
import { expect, test, vi } from 'vitest'

import { IDLE } from '#shared/agent-state.ts'
import { ok } from '#shared/result.ts'

import { navigation } from '../../core/navigation/index.ts'
import { testConversation, testProject, testTask } from '../../core/rpc/test-records.ts'
import { connectMainProcess } from '../../core/rpc/testing.ts'
import { agentStates, ConversationManagerStore } from '../conversations/index.ts'
import { ProjectManagerStore } from '../projects/index.ts'
import { TaskReaper } from './task-reaper.ts'

test('only tasks without any sign of use are torn down, and in the others the agents of quiet runs end', async () => {
  const restRuns = vi.spyOn(ConversationManagerStore.prototype, 'restRuns').mockResolvedValue()
  // The two tasks that are to go must come last, since the check after the first sweep cuts them
  // off with `slice(0, -2)`.
  const ids = ['shown', 'working', 'waiting', 'commented', 'committing', 'machine', 'busy', 'quiet', 'finished']
  // With one task on screen, a maximum of 1 leaves no room for others. The settings handler
  // returns this same object, so the change before the second sweep takes effect.
  const limits = { idleTaskTimeoutMinutes: 0, maxProvisionedTasks: 1 }
  const main = connectMainProcess({
    'projects.getProjects': () => [testProject('p')],
    'projects.openProject': () => ok(),
    'tasks.getTasks': () => ids.map(id => testTask(id, { workspaceProvider: id === 'machine' ? 'byoi' : undefined })),
    'tasks.getLiveTasks': () => ids.map(taskId => ({ taskId, runningAgents: [], devServers: [] })),
    'tasks.provisionTask': id => ({ path: '/', workspaceId: id }),
    'tasks.teardownTask': () => ok(),
    'tasks.getActivity': asked => asked.filter(id => id === 'busy'),
    'conversations.getConversationsForTask': (_, taskId) => [testConversation(taskId, { taskId })],
    'terminals.getTerminalsForTask': () => [],
    'appSettings.get': () => limits,
    'conversations.getAgentStates': () => [],
  })
  const projects = new ProjectManagerStore()
  await projects.load()
  const live = () =>
    [...(projects.projects.get('p')?.mountedProject?.taskManager.tasks.values() ?? [])].flatMap(
      ({ provisionedTask }) => provisionedTask ?? [],
    )
  await vi.waitFor(() => expect(live()).toHaveLength(ids.length))
  const find = (id: string) => live().find(({ taskId }) => taskId === id)!
  navigation.navigate('task', { projectId: 'p', taskId: 'shown' })
  agentStates.start()
  for (const [id, status] of [
    ['working', 'working'],
    ['waiting', 'awaiting-input'],
    ['finished', 'completed'],
  ]) {
    main.tell('agent:state-changed', { taskId: id, conversationId: id, state: { ...IDLE, status, seen: false } })
  }
  find('committing').taskView.diffView.commit.setDescription('Because')
  find('commented').draftComments.addComment({ filePath: 'a', lineNumber: 1, content: 'Why?' })

  const reaper = new TaskReaper()
  reaper.start(projects)
  await reaper.sweep()
  // Six tasks are ruled out before the main process is asked. It then reports `busy` as active,
  // which leaves two to tear down.
  expect(main.asked('tasks.getActivity')).toEqual([[['busy', 'quiet', 'finished'], expect.any(Number)]])
  expect(live().map(({ taskId }) => taskId)).toEqual(ids.slice(0, -2))

  expect(restRuns).not.toHaveBeenCalled()
  limits.idleTaskTimeoutMinutes = 30
  // Taken before the sweep, so that a cutoff computed during it can't be earlier.
  const latest = Date.now() - 30 * 60_000
  await reaper.sweep()
  reaper.stop()
  expect(restRuns).toHaveBeenCalledTimes(live().length)
  expect(restRuns.mock.lastCall![0]).toBeGreaterThanOrEqual(latest)
  runInAction(() => projects.projects.get('p')!.dispose())
})
