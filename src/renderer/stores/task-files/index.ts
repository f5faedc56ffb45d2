export { FileModelLifecycleStore, type EditorViewSnapshot } from './file-model-lifecycle-store.ts'
