export { addSaveKeys, codeEditors, commonOptions, type CodeEditor } from './code-editors.ts'
export { MonacoPool, type EditorAtHand } from './monaco-pool.ts'
export { EditorPlace, useLease } from './use-lease.tsx'
export { useEditorFocus, useMainFocus } from './use-editor-focus.ts'
