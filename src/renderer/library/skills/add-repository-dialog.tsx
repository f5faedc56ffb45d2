/*
 * Asks for the address of a repository, connects it as a source of skills, and then tells in the
 * same dialog what was found. `connect` runs inside `submit`, which supplies the busy state and
 * the error below the field. Once `connected` is set, the form gives way to a confirmation, and
 * its Done button calls `onSuccess`.
 */
import { useQueryClient } from '@tanstack/react-query'
import { CircleCheck } from 'lucide-react'
import { useState } from 'react'

import type { CatalogIndex, SkillSource } from '#shared/skills.ts'

import { doOnce } from '../../core/do-once/index.ts'
import { useSubmission } from '../../core/modal-host/index.ts'
import type { ModalProps } from '../../core/modals/index.ts'
import { dataOf, rpc } from '../../core/rpc/index.ts'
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
  FieldLabel,
  Input,
  Spinner,
} from '../../core/ui/index.ts'
import { catalogQuery, sourcesQuery } from './skill-queries.ts'

/**
 * A failure recorded for this source goes before the count, since "0 skills" would hide that
 * listing them did not work. Otherwise only skills of this source count: if two of three skills
 * have its id, the text starts with "2 skills".
 */
function describeSkills({ skills, failures }: CatalogIndex, sourceId: string): string {
  const failure = failures?.[sourceId]
  if (failure) return `Its skills could not be listed yet. ${failure}`
  const count = skills.filter(({ source }) => source === sourceId).length
  return `${count} ${count === 1 ? 'skill' : 'skills'} imported from this repository.`
}

/** Adds a repository on GitHub that offers skills. */
export function AddRepositoryModal({ onSuccess, onClose }: ModalProps<'addRepositoryModal'>) {
  const cache = useQueryClient()
  const [address, setAddress] = useState('')
  const { isSubmitting: isConnecting, error, submit, clearError } = useSubmission()
  /** What is known of its skills: how many there are, or why they could not be listed. */
  const [connected, setConnected] = useState<{ source: SkillSource; skills?: string }>()

  const connect = () =>
    submit(async () => {
      const url = address.trim()
      if (!url) throw new Error('Please enter a GitHub repository URL.')
      // If this fails, `dataOf` throws and the steps below are skipped, so the form stays with the
      // address and the error.
      const source = dataOf(await doOnce({ addSource: url }, () => rpc.skills.addSource({ url })))
      // Not awaited, so the list of sources can reload while the catalog is being refreshed.
      void cache.invalidateQueries(sourcesQuery)
      // Checked by hand instead of with `dataOf`: the repository is already added at this point,
      // so an unsuccessful answer must not look like a failed connection. It only leaves out the
      // line about the skills.
      const answer = await rpc.skills.refreshCatalog()
      // The answer is the new catalog itself, so it goes into the cache without a second request.
      if (answer.success) cache.setQueryData(catalogQuery.queryKey, answer.data)
      setConnected({ source, skills: answer.success ? describeSkills(answer.data, source.id) : undefined })
    })
  return (
    <>
      <DialogHeader>
        <DialogTitle>Add Repository</DialogTitle>
      </DialogHeader>
      {connected ? (
        <DialogContentArea role="status" className="items-center text-center">
          <CircleCheck aria-hidden className="size-10 text-status-completed" strokeWidth={1.5} />
          <p className="font-medium wrap-anywhere">{connected.source.displayName} connected</p>
          {connected.skills && <p className="text-small wrap-anywhere text-foreground-passive">{connected.skills}</p>}
        </DialogContentArea>
      ) : (
        <DialogContentArea>
          <Field>
            <FieldLabel>GitHub Repository URL</FieldLabel>
            <Input
              data-autofocus
              placeholder="https://github.com/owner/repository"
              disabled={isConnecting}
              aria-invalid={error !== undefined}
              value={address}
              onChange={event => {
                // The error belongs to the address that was submitted, so it goes away as soon as
                // that is edited.
                clearError()
                setAddress(event.target.value)
              }}
            />
            <FieldDescription>The repository must contain skill directories with a SKILL.md file.</FieldDescription>
            <FieldError>{error}</FieldError>
          </Field>
        </DialogContentArea>
      )}
      <DialogFooter>
        {connected ? (
          <ConfirmButton onClick={() => onSuccess()}>Done</ConfirmButton>
        ) : (
          <>
            <Button variant="outline" disabled={isConnecting} onClick={onClose}>
              Cancel
            </Button>
            <ConfirmButton disabled={isConnecting || !address.trim()} onClick={() => void connect()}>
              {isConnecting && <Spinner size="sm" />}
              {isConnecting ? 'Connecting...' : 'Connect'}
            </ConfirmButton>
          </>
        )}
      </DialogFooter>
    </>
  )
}
