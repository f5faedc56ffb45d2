import { useLayoutEffect, useRef } from 'react'

import { Field, FieldDescription, FieldLabel, Input } from '../../core/ui/index.ts'
import type { TaskNameState } from './use-task-name.ts'

export function TaskNameField({ state }: { state: TaskNameState }) {
  const { taskName, isTyped } = state
  const input = useRef<HTMLInputElement>(null)
  // Selects a suggested name, so that typing replaces it. Also does so if it arrives while the field has the focus.
  useLayoutEffect(() => {
    if (taskName && !isTyped && document.activeElement === input.current) input.current?.select()
  }, [taskName, isTyped])
  return (
    <Field>
      <FieldLabel>Task name</FieldLabel>
      <Input ref={input} value={taskName} onChange={event => state.handleTaskNameChange(event.target.value)} />
      {state.showSlugHint && (
        <FieldDescription role="status">
          Task names only allow lowercase letters, numbers, and hyphens.
        </FieldDescription>
      )}
    </Field>
  )
}
