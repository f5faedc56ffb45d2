import { useEffect, useEffectEvent } from 'react'

import { commandRegistry } from '../../core/commands/index.ts'
import { tabCommands, type TabList } from './tab-commands.ts'

/**
 * While a part of the task's screen has the focus, the shortcuts for tabs affect its own tabs instead of those in the
 * main area. `onChange` is called after one was used.
 */
export function useTabShortcuts(tabs: TabList | undefined, { focused = true, onChange = () => {} } = {}): void {
  const noteChange = useEffectEvent(onChange)
  useEffect(() => {
    if (!tabs || !focused) return undefined
    const commands = tabCommands('task-sub', tabs).map(command => ({
      ...command,
      execute: () => {
        command.execute()
        noteChange()
      },
    }))
    commandRegistry.register({ scopeId: 'task-sub', getCommands: () => commands })
    return () => commandRegistry.unregister('task-sub')
  }, [tabs, focused])
}
