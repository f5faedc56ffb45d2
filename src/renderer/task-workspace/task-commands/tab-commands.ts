import type { Command } from '../../core/commands/index.ts'
import type { ShortcutKey } from '../../core/shortcuts/index.ts'

/** An ordered list of tabs, one of which is active. */
export interface TabList {
  setNextTabActive(): void
  setPreviousTabActive(): void
  /** `index` starts at 0. */
  setTabActiveIndex(index: number): void
  closeActiveTab(): void
}

/** Returns the commands that the shortcuts for tabs run on these tabs. */
export function tabCommands(scope: string, tabs: TabList, enabled = true): Command[] {
  const command = (name: ShortcutKey, label: string, description: string, execute: () => void): Command => ({
    id: `${scope}.${name}`,
    label,
    description,
    shortcutKey: name,
    group: 'Tabs',
    enabled,
    execute,
  })
  return [
    command('tabClose', 'Close Tab', 'Close the active tab', () => tabs.closeActiveTab()),
    command('tabNext', 'Next Tab', 'Switch to the next tab', () => tabs.setNextTabActive()),
    command('tabPrev', 'Previous Tab', 'Switch to the previous tab', () => tabs.setPreviousTabActive()),
    ...([1, 2, 3, 4, 5, 6, 7, 8, 9] as const).map(number =>
      command(`tab${number}`, `Go to Tab ${number}`, `Switch to tab ${number}`, () =>
        tabs.setTabActiveIndex(number - 1),
      ),
    ),
  ]
}
