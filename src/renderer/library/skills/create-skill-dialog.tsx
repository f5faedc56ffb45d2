/*
 * Collects the name, description and instructions of a new skill and has the main process create
 * it. The fields live in a draft, which Cancel discards. `create` checks them in order and throws
 * at the first problem, which `submit` turns into the one `error` of the form. The text of that
 * error then decides which field shows it.
 */
import { useQueryClient } from '@tanstack/react-query'

import { isValidSkillName } from '#shared/skills.ts'

import { useCloseGuard, useDraft, useSubmission } from '../../core/modal-host/index.ts'
import type { ModalProps } from '../../core/modals/index.ts'
import { dataOf, rpc } from '../../core/rpc/index.ts'
import { captureTelemetry } from '../../core/telemetry/index.ts'
import {
  Button,
  ConfirmButton,
  DialogContentArea,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  Field,
  FieldDescription,
  FieldError,
  FieldGroup,
  FieldLabel,
  Input,
  Textarea,
} from '../../core/ui/index.ts'
import { catalogQuery } from './skill-queries.ts'

/**
 * Also serves as a marker: an error equal to this text is shown at the description, and any other,
 * even one from the main process, at the name.
 */
const NO_DESCRIPTION = 'Description is required.'

/** Creates a skill of the person's own. */
export function CreateSkillModal({ onSuccess, onClose }: ModalProps<'createSkillModal'>) {
  const cache = useQueryClient()
  const { draft, change, discard, discardDuring } = useDraft('skill', { name: '', description: '', content: '' })
  const { isSubmitting, error, submit, clearError } = useSubmission()
  // Cancel is disabled during the request too, and this covers the ways to close the dialog
  // without that button.
  useCloseGuard(isSubmitting)
  const lacksDescription = error === NO_DESCRIPTION

  // Connects an input to one field of the draft. Typing in any field clears the error, even if it
  // was shown at another.
  const bind = (field: keyof typeof draft) => ({
    value: draft[field],
    onChange: ({ target }: { target: { value: string } }) => {
      clearError()
      change({ [field]: target.value })
    },
  })
  const create = () =>
    submit(async () => {
      // Trimmed before the checks, so " my-skill " passes as "my-skill", and a description of
      // spaces counts as missing. Empty instructions are accepted here.
      const [name, description, content] = [draft.name.trim(), draft.description.trim(), draft.content.trim()]
      if (!isValidSkillName(name)) {
        throw new Error('The name must have 1 to 64 lowercase letters, numbers and single hyphens.')
      }
      if (!description) throw new Error(NO_DESCRIPTION)
      // `dataOf` is applied inside the promise, so that `discardDuring` also sees an unsuccessful
      // answer as a rejection, not as a finished request.
      await discardDuring(rpc.skills.create({ name, description, content }).then(dataOf))
      captureTelemetry('skill_created')
      void cache.invalidateQueries(catalogQuery)
      // Reached only after the skill was created, as each failure above throws and leaves the form
      // open.
      onSuccess()
    })
  return (
    <>
      <DialogHeader>
        <DialogTitle>New Skill</DialogTitle>
      </DialogHeader>
      <DialogContentArea>
        <FieldGroup>
          <Field invalid={Boolean(error) && !lacksDescription}>
            <FieldLabel>Name</FieldLabel>
            <Input data-autofocus placeholder="my-skill" {...bind('name')} />
            <FieldDescription>Lowercase letters, numbers, and hyphens</FieldDescription>
            <FieldError>{!lacksDescription && error}</FieldError>
          </Field>
          <Field invalid={lacksDescription}>
            <FieldLabel>Description</FieldLabel>
            <Input placeholder="What does this skill do?" {...bind('description')} />
            <FieldError>{lacksDescription && error}</FieldError>
          </Field>
          <Field>
            <FieldLabel>Instructions</FieldLabel>
            <Textarea
              placeholder="Write the skill instructions here. The YAML frontmatter (name and description) will be added automatically."
              className="max-h-[50vh] min-h-37 resize-y font-mono text-small"
              {...bind('content')}
            />
            <FieldDescription>Define what this skill does and how agents should use it</FieldDescription>
          </Field>
        </FieldGroup>
      </DialogContentArea>
      <DialogFooter>
        <Button
          variant="outline"
          disabled={isSubmitting}
          onClick={() => {
            discard()
            onClose()
          }}
        >
          Cancel
        </Button>
        <ConfirmButton disabled={isSubmitting} onClick={() => void create()}>
          {isSubmitting ? 'Creating...' : 'Create'}
        </ConfirmButton>
      </DialogFooter>
    </>
  )
}
