/*
 * Asks for a new task name, checks it while it is typed, and has the task's store rename the task.
 * The text in the field and the name that is checked and sent are kept apart: the first is
 * transformed gently during typing, the second is derived from it by full normalization. The
 * dialog reports success only after the renaming is done, and otherwise shows the error and keeps
 * the text.
 */
import { observer } from 'mobx-react-lite'
import { useState, type FormEvent } from 'react'

import { useSubmission } from '../../core/modal-host/index.ts'
import type { ModalProps } from '../../core/modals/index.ts'
import {
  Button,
  ConfirmButton,
  DialogContentArea,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  Field,
  FieldError,
  FieldLabel,
  Input,
} from '../../core/ui/index.ts'
import { getTaskManagerStore } from '../../stores/app-state/index.ts'
import { isRegistered } from '../../stores/tasks/index.ts'
import { liveTransformTaskName, MAX_TASK_NAME_LENGTH, normalizeTaskName } from '../task-fields/index.ts'

/** Renames a task and the branch that was created for it. */
export const RenameTaskModal = observer(
  ({ projectId, taskId, currentName, onSuccess, onClose }: ModalProps<'renameTaskModal'>) => {
    const [typed, setTyped] = useState(currentName)
    const { isSubmitting, error, submit, clearError } = useSubmission({ isLast: true })
    const tasks = getTaskManagerStore(projectId)?.tasks
    // Compared and sent in this form. If the project has a task `task-b`, typing `Task B-` already
    // counts as taken.
    const name = normalizeTaskName(typed)
    // The task itself is skipped, so its own name isn't reported as taken. Without a task manager
    // there is nothing to compare with.
    const isTaken = [...(tasks?.values() ?? [])].some(
      task => isRegistered(task) && task.data.id !== taskId && task.data.name === name,
    )
    // An unchanged name can't be submitted, but is no mistake, so the field shows no problem for
    // it.
    const isUnchanged = name === currentName
    const problem = isTaken
      ? 'A task with this name already exists in this project.'
      : name === '' && 'Task name cannot be empty.'
    const isValid = !problem && !isUnchanged

    // The form passes its event, the button outside the form passes none. Without `preventDefault`
    // the browser would submit the form itself and reload the page.
    function rename(event?: FormEvent): void {
      event?.preventDefault()
      const task = tasks?.get(taskId)
      // Checked again because the Enter key submits the form without the button, whose disabled
      // state doesn't hold it back.
      if (!isValid || !task) return
      void submit(async () => {
        await task.rename(name)
        onSuccess()
      })
    }

    return (
      <>
        <DialogHeader showCloseButton={false}>
          <DialogTitle>Rename task</DialogTitle>
        </DialogHeader>
        <DialogContentArea>
          <form onSubmit={rename}>
            <Field>
              <FieldLabel>Task name</FieldLabel>
              <Input
                data-autofocus
                maxLength={MAX_TASK_NAME_LENGTH}
                value={typed}
                onChange={event => {
                  // The error of the last attempt is about the old text, so it goes away with the
                  // first change.
                  setTyped(liveTransformTaskName(event.target.value))
                  clearError()
                }}
              />
              {!isUnchanged && problem && <FieldError>{problem}</FieldError>}
              {error && <FieldError className="wrap-anywhere">{error}</FieldError>}
            </Field>
          </form>
        </DialogContentArea>
        <DialogFooter>
          <Button variant="outline" onClick={onClose}>
            Cancel
          </Button>
          <ConfirmButton disabled={!isValid || isSubmitting} onClick={() => rename()}>
            {isSubmitting ? 'Renaming...' : 'Rename'}
          </ConfirmButton>
        </DialogFooter>
      </>
    )
  },
)
