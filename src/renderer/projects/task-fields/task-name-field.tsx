import { Field, FieldDescription, FieldLabel, Input } from '../../core/ui/index.ts'
import type { TaskNameState } from './use-task-name.ts'

export function TaskNameField({ state }: { state: TaskNameState }) {
  return (
    <Field>
      <FieldLabel>Task name</FieldLabel>
      <Input data-autofocus value={state.taskName} onChange={event => state.handleTaskNameChange(event.target.value)} />
      {state.showSlugHint && (
        <FieldDescription role="status">
          Task names only allow lowercase letters, numbers, and hyphens.
        </FieldDescription>
      )}
    </Field>
  )
}
