/**
 * Keeps the window's shortcuts as plain data in one table that is built when the module loads.
 * `defineShortcuts` checks the entries against this interface and preserves their names as a type,
 * and both `ShortcutKey` and `SHORTCUT_KEYS` are derived from the result, so a new entry in the
 * table extends them too. Hotkeys stay text here: nothing in this module resolves "Mod", chooses
 * between the default and `macHotkey`, or notices that two entries share a hotkey.
 */
export interface ShortcutDefinition {
  /** Modifiers and one key, joined by "+", such as "Mod+Shift+N". "Mod" is ⌘ on macOS and Ctrl elsewhere. */
  defaultHotkey: string
  /** The default on macOS, where the system itself uses the other one. */
  macHotkey?: string
  /** A second hotkey, which also works in terminals. */
  terminalHotkey?: string
  label: string
  description: string
  /**
   * A closed set, so a new category must be added here before an entry can use it. The order
   * within this union has no effect, since types don't exist at run time.
   */
  category: 'Navigation' | 'View' | 'Task View' | 'Tab Navigation'
  /** The settings don't list this shortcut, and don't check it for conflicts. */
  hideFromSettings?: true
  /** Several handlers may use the shortcut at once without a warning. */
  conflictBehavior?: 'allow'
}

/**
 * Returns the same object and exists for its types. `K` is inferred from the names in the literal,
 * so they survive as a union, while the values are checked against `ShortcutDefinition`.
 * Annotating the table as `Record<string, ShortcutDefinition>` instead would widen `ShortcutKey`
 * to any string. Since the values get the full interface, optional fields such as `macHotkey` can
 * be read on every entry.
 */
export function defineShortcuts<K extends string>(table: Record<K, ShortcutDefinition>): Record<K, ShortcutDefinition> {
  return table
}

/**
 * Builds one entry: `tab(3)` gives "Mod+3", "Tab 3" and "Switch to tab 3". The number must be a
 * single digit, because a hotkey ends in one key and "Mod+10" names none. This constant has to
 * stand above the table, which calls it while the module loads.
 */
const tab = (number: number): ShortcutDefinition => ({
  defaultHotkey: `Mod+${number}`,
  label: `Tab ${number}`,
  description: `Switch to tab ${number}`,
  category: 'Tab Navigation',
  hideFromSettings: true,
})

/** Every shortcut of the window. The settings show the categories and rows in this order. */
export const APP_SHORTCUTS = defineShortcuts({
  commandPalette: {
    defaultHotkey: 'Mod+K',
    label: 'Command Palette',
    description: 'Open the command palette to quickly search and navigate',
    category: 'Navigation',
  },
  settings: {
    defaultHotkey: 'Mod+,',
    label: 'Settings',
    description: 'Open application settings',
    category: 'Navigation',
  },
  toggleLeftSidebar: {
    defaultHotkey: 'Mod+B',
    label: 'Toggle Left Sidebar',
    description: 'Show or hide the left sidebar',
    category: 'View',
  },
  toggleRightSidebar: {
    defaultHotkey: 'Mod+.',
    label: 'Toggle Right Sidebar',
    description: 'Show or hide the right sidebar',
    category: 'View',
  },
  toggleTheme: {
    defaultHotkey: 'Mod+T',
    label: 'Toggle Theme',
    description: 'Switch between the light and the dark theme',
    category: 'View',
  },
  closeModal: {
    defaultHotkey: 'Escape',
    label: 'Close Modal',
    description: 'Close the current modal or dialog',
    category: 'Navigation',
    hideFromSettings: true,
  },
  newTask: {
    defaultHotkey: 'Mod+N',
    // In a shell, Ctrl+N belongs to the program, and Ctrl+Shift+N is "New Project".
    terminalHotkey: 'Control+Shift+Enter',
    label: 'New Task',
    description: 'Create a new task',
    category: 'Navigation',
  },
  newProject: {
    defaultHotkey: 'Mod+Shift+N',
    label: 'New Project',
    description: 'Create a new project',
    category: 'Navigation',
  },
  openInEditor: {
    defaultHotkey: 'Mod+O',
    label: 'Open in Editor',
    description: 'Open the project in the default editor',
    category: 'Navigation',
  },
  sidebarChanges: {
    defaultHotkey: 'Mod+Shift+1',
    label: 'View Changes',
    description: 'Open the right sidebar to the Changes panel',
    category: 'Task View',
  },
  sidebarConversations: {
    defaultHotkey: 'Mod+Shift+2',
    label: 'View Conversations',
    description: 'Open the right sidebar to the Conversations panel',
    category: 'Task View',
  },
  sidebarFiles: {
    defaultHotkey: 'Mod+Shift+3',
    macHotkey: 'Control+Meta+3',
    label: 'View Files',
    description: 'Open the right sidebar to the Files panel',
    category: 'Task View',
  },
  tabNext: {
    defaultHotkey: 'Mod+Alt+ArrowRight',
    label: 'Next Tab',
    description: 'Switch to the next tab',
    category: 'Tab Navigation',
    conflictBehavior: 'allow',
  },
  tabPrev: {
    defaultHotkey: 'Mod+Alt+ArrowLeft',
    label: 'Previous Tab',
    description: 'Switch to the previous tab',
    category: 'Tab Navigation',
    conflictBehavior: 'allow',
  },
  tabClose: {
    defaultHotkey: 'Mod+W',
    label: 'Close Tab',
    description: 'Close the active tab',
    category: 'Tab Navigation',
    conflictBehavior: 'allow',
  },
  tab1: tab(1),
  tab2: tab(2),
  tab3: tab(3),
  tab4: tab(4),
  tab5: tab(5),
  tab6: tab(6),
  tab7: tab(7),
  tab8: tab(8),
  tab9: tab(9),
  newConversation: {
    defaultHotkey: 'Mod+Shift+C',
    label: 'New Conversation',
    description: 'Create a new conversation in the current task',
    category: 'Task View',
  },
  newTerminal: {
    defaultHotkey: 'Mod+Shift+T',
    label: 'New Terminal',
    description: 'Create a new terminal in the current task',
    category: 'Task View',
  },
  toggleTerminalDrawer: {
    defaultHotkey: 'Mod+J',
    label: 'Toggle Terminal Drawer',
    description: 'Show or hide the terminal drawer',
    category: 'Task View',
  },
  confirm: {
    defaultHotkey: 'Mod+Enter',
    label: 'Confirm',
    description: 'Confirm the current dialog action',
    category: 'Navigation',
  },
  navigateBack: {
    defaultHotkey: 'Mod+[',
    label: 'Go Back',
    description: 'Navigate to the previous location',
    category: 'Navigation',
  },
  navigateForward: {
    defaultHotkey: 'Mod+]',
    label: 'Go Forward',
    description: 'Navigate to the next location',
    category: 'Navigation',
  },
})

/**
 * The union of the table's names. Renaming or removing an entry turns uses of the old name, such
 * as in a `MenuItem`, into type errors.
 */
export type ShortcutKey = keyof typeof APP_SHORTCUTS

/**
 * The cast is needed because `Object.keys` returns `string[]`. The list follows the order of the
 * table as long as no name looks like an integer: JavaScript would put a key such as "1" before
 * the others.
 */
export const SHORTCUT_KEYS = Object.keys(APP_SHORTCUTS) as ShortcutKey[]
