export { BranchPickerField, BranchTrigger, CheckoutModeGroup, type CheckoutMode } from './branch-fields.tsx'
export { useBranchSelection, type BranchSelectionState } from './branch-selection.ts'
export { TaskNameField } from './task-name-field.tsx'
export { useTaskName, type TaskNameState } from './use-task-name.ts'
