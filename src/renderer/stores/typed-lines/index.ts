export { isAnswer } from './answer.ts'
export { isRealTaskInput } from './real-task-input.ts'
export { describeSent } from './sent.ts'
export { SubmittedInputBuffer } from './submitted-input-buffer.ts'
