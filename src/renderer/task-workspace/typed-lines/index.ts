export { isRealTaskInput } from './real-task-input.ts'
export { SubmittedInputBuffer } from './submitted-input-buffer.ts'
