import { runInAction } from 'mobx'
import { expect, test, vi } from 'vitest'

import type { Project } from '#shared/projects.ts'
import { ok } from '#shared/result.ts'

import { testConversation, testProject, testTask } from '../../core/rpc/test-records.ts'
import { connectMainProcess } from '../../core/rpc/testing.ts'
import { ProjectManagerStore } from '../projects/index.ts'
import { recallLiveTasks } from './index.ts'

test('tasks are restored one after another on each machine, even after a failed one', async () => {
  vi.stubGlobal('tolvan', {
    invoke: (_: string, id: string) =>
      Promise.resolve(['1', '2'].map(number => ({ taskId: id + number, runningAgents: [], devServers: [] }))),
  })
  const begun: string[] = []
  const ends = new Map<string, (error?: Error) => void>()
  const provision = ({ taskId }: { taskId: string }) => {
    begun.push(taskId)
    return new Promise<void>((resolve, reject) => {
      ends.set(taskId, error => (error ? reject(error) : resolve()))
    })
  }
  const local = (id: string) => ({ id, type: 'local' }) as Project
  const there = { id: 'there', type: 'ssh', connectionId: 'box' } as Project
  await Promise.all([local('a'), local('b'), there].map(project => recallLiveTasks(project, provision)))
  await vi.waitFor(() => expect(begun.toSorted()).toEqual(['a1', 'there1']))
  ends.get('a1')!(new Error('its folder is gone'))
  await vi.waitFor(() => expect(begun.at(-1)).toBe('a2'))
  ends.get('a2')!()
  await vi.waitFor(() => expect(begun.at(-1)).toBe('b1'))
  expect(begun).toHaveLength(4)
})

test('a task in which an automation has started an agent becomes live, and shows it', async () => {
  const main = connectMainProcess({
    'projects.getProjects': () => [testProject('p')],
    'projects.openProject': () => ok(),
    'tasks.getTasks': () => [testTask('resting'), testTask('other')],
    'tasks.getLiveTasks': () => [],
    'tasks.provisionTask': id => ({ path: '/', workspaceId: id }),
    'conversations.getConversationsForTask': () => [],
  })
  const projects = new ProjectManagerStore()
  await projects.load()
  main.tell('conversation:created', { conversation: testConversation('nightly', { taskId: 'resting' }) })
  const shown = () => {
    const tasks = projects.projects.get('p')?.mountedProject?.taskManager.tasks
    return tasks?.get('resting')?.provisionedTask?.taskView.tabManager.activeConversationId
  }
  await vi.waitFor(() => expect(shown()).toBe('nightly'))
  expect(main.asked('tasks.provisionTask')).toEqual([['resting', false]])
  runInAction(() => projects.projects.get('p')!.dispose())
})
