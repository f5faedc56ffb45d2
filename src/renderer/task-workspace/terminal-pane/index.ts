export { IS_MAC_PLATFORM } from './keys.ts'
export { pastePromptInjection } from './prompt-injection.ts'
export { PtyPane, type PtyPaneHandle } from './pty-pane.tsx'
export { useTerminalFocus } from './use-terminal-focus.ts'
