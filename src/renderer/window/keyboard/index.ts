export { KeyboardShortcuts } from './keyboard-shortcuts.tsx'
