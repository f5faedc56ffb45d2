export type { FileAddress, ModelHandle, TextModels } from './types.ts'
