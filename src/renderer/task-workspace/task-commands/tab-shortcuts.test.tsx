import { cleanup, render } from '@testing-library/react'
import { afterEach, expect, test, vi } from 'vitest'

import { commandRegistry } from '../../core/commands/index.ts'
import { tabCommands } from './tab-commands.ts'
import { useTabShortcuts } from './use-tab-shortcuts.ts'

afterEach(() => {
  cleanup()
  commandRegistry.unregister('task')
})

test('a shortcut only affects the tabs of the part that has the focus', () => {
  const tabs = (name: string) => ({
    setNextTabActive: () => act(`${name} next`),
    setPreviousTabActive: () => act(`${name} previous`),
    setTabActiveIndex: (index: number) => act(`${name} ${index}`),
    closeActiveTab: () => act(`${name} close`),
  })
  const act = vi.fn<(what: string) => void>()
  const main = tabCommands('task', tabs('main'))
  commandRegistry.register({ scopeId: 'task', getCommands: () => main })
  const drawerTabs = tabs('drawer')
  const Drawer = ({ focused }: { focused: boolean }) => {
    useTabShortcuts(drawerTabs, { focused })
    return null
  }
  const { rerender } = render(<Drawer focused={false} />)
  commandRegistry.dispatch('tabClose')
  rerender(<Drawer focused />)
  commandRegistry.dispatch('tabClose')
  commandRegistry.dispatch('tab4')
  rerender(<Drawer focused={false} />)
  commandRegistry.dispatch('tabNext')
  expect(act.mock.calls.flat()).toEqual(['main close', 'drawer close', 'drawer 3', 'main next'])
})
