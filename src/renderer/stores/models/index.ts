export { lookForChanges } from './look-for-changes.ts'
export { modelRegistry, type MonacoModelRegistry } from './model-registry.ts'
export type { Monaco, TextModel } from './text-buffer.ts'
export type { FileAddress, ModelHandle, WorkingCopy } from './types.ts'
