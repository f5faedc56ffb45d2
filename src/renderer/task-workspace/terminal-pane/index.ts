export { pastePromptInjection, withLineFeeds } from './prompt-injection.ts'
export { PtyPane } from './pty-pane.tsx'
export { useTerminalFocus } from './use-terminal-focus.ts'
