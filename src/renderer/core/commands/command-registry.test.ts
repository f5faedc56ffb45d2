import { autorun, observable, runInAction } from 'mobx'
import { expect, test, vi } from 'vitest'

import { modalStore } from '../modals/index.ts'
import { commandRegistry, type Command } from './index.ts'

const command = (id: string, more: Partial<Command>): Command => {
  return { id, label: id, description: '', group: 'App', execute: () => {}, ...more }
}

test('a shortcut for what is behind a dialog that is about to close runs after that', async () => {
  const run = vi.fn()
  commandRegistry.register({
    scopeId: 'task',
    getCommands: () => [command('task.next', { shortcutKey: 'tabNext', execute: run })],
  })
  modalStore.setModal('feedbackModal', {})
  modalStore.takeKeys()
  commandRegistry.dispatch('tabNext')
  modalStore.keepKeys()
  commandRegistry.dispatch('tabNext')
  const early = modalStore.takeKeys()
  modalStore.closeModal()
  expect(run).not.toHaveBeenCalled()
  const ignore = () => {}
  await early?.release(ignore, ignore)
  expect(run).toHaveBeenCalledOnce()
  commandRegistry.unregister('task')
})

test('a shortcut runs the enabled command with the innermost scope', () => {
  const state = observable({ hasTabs: false })
  const [near, far] = [vi.fn(), vi.fn()]
  commandRegistry.register({
    scopeId: 'app',
    getCommands: () => [command('app.close', { shortcutKey: 'tabClose', execute: far })],
  })
  commandRegistry.register({
    scopeId: 'task',
    getCommands: () => [
      command('task.close', { shortcutKey: 'tabClose', execute: near, enabled: state.hasTabs }),
      ...(state.hasTabs ? [command('task.next', {})] : []),
    ],
  })
  const seen: string[][] = []
  const stop = autorun(() => seen.push(commandRegistry.activeCommands.map(({ id }) => id)))

  expect(commandRegistry.dispatch('tabClose')).toBe(true)
  expect([near, far].map(run => run.mock.calls.length)).toEqual([0, 1])
  runInAction(() => void (state.hasTabs = true))
  expect(commandRegistry.dispatch('tabClose')).toBe(true)
  expect([near, far].map(run => run.mock.calls.length)).toEqual([1, 1])
  expect(commandRegistry.dispatch('newTask')).toBe(false)

  // What is behind a dialog stays as it is.
  modalStore.setModal('feedbackModal', {})
  expect(commandRegistry.dispatch('tabClose')).toBe(true)
  expect([near, far].map(run => run.mock.calls.length)).toEqual([1, 2])
  modalStore.closeModal()

  commandRegistry.unregister('task')
  expect(seen).toEqual([['task.close', 'app.close'], ['task.close', 'task.next', 'app.close'], ['app.close']])
  stop()
})
