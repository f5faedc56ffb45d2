import { observer } from 'mobx-react-lite'
import { useRef, useState } from 'react'

import { doOnce } from '../../core/do-once/index.ts'
import { ModalLayout, useSubmission } from '../../core/modal-host/index.ts'
import type { ModalProps } from '../../core/modals/index.ts'
import {
  ConfirmButton,
  DialogContentArea,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  Field,
  FieldError,
  FieldLabel,
  Input,
  ToggleGroup,
  ToggleGroupItem,
} from '../../core/ui/index.ts'
import { githubConnection } from '../../settings/github-connection/index.ts'
import { getRepositoryStore } from '../../stores/app-state/index.ts'
import {
  GithubAuthDisclaimer,
  OwnerField,
  useGithubOwners,
  VisibilityField,
  type RepositoryVisibility,
} from '../pickers/index.ts'
import { publishToRemote, type NewRemote, type Progress } from './publish-to-remote.ts'

/** Adds a remote to a project that has none, and publishes the task's branch there. */
export const AddRemoteModal = observer(
  ({ projectId, projectName, workspaceId, branchName, sourceBranch, onSuccess }: ModalProps<'addRemoteModal'>) => {
    const [tab, setTab] = useState<NewRemote['kind']>('create')
    const [name, setName] = useState(projectName)
    const [chosenOwner, setOwner] = useState<string>()
    const [visibility, setVisibility] = useState<RepositoryVisibility>('private')
    const [url, setUrl] = useState('')
    const githubOwners = useGithubOwners()
    const owner = chosenOwner ?? githubOwners.owners[0]
    const { isSubmitting, error, submit } = useSubmission()
    const progress = useRef<Progress>({ repositories: new Map() })
    const canSubmit = !isSubmitting && (tab === 'link' ? url.trim() !== '' : name.trim() !== '' && owner !== undefined)

    function publish(): void {
      if (!canSubmit) return
      const remote: NewRemote =
        tab === 'link'
          ? { kind: 'link', url: url.trim() }
          : { kind: 'create', name: name.trim(), owner: owner ?? '', isPrivate: visibility === 'private' }
      const repository = getRepositoryStore(projectId)
      void submit(async () => {
        const target = { projectId, workspaceId, branchName, sourceBranch }
        await doOnce({ ...target, remote }, () => publishToRemote({ ...target, repository }, remote, progress.current))
        onSuccess()
      })
    }

    return (
      <ModalLayout
        header={
          <DialogHeader>
            <DialogTitle>Add Remote</DialogTitle>
          </DialogHeader>
        }
        footer={
          <DialogFooter>
            <ConfirmButton
              disabled={!canSubmit}
              isLoading={tab === 'create' && name.trim() !== '' && githubOwners.isLoading}
              onClick={publish}
            >
              {isSubmitting ? 'Adding...' : tab === 'create' ? 'Create & Publish' : 'Link & Publish'}
            </ConfirmButton>
          </DialogFooter>
        }
      >
        <DialogContentArea className="gap-5">
          <ToggleGroup
            aria-label="Repository"
            value={[tab]}
            onValueChange={([next]) => next && setTab(next as NewRemote['kind'])}
            className="flex w-full *:flex-1"
          >
            <ToggleGroupItem value="create">Create Repository</ToggleGroupItem>
            <ToggleGroupItem value="link">Link Existing</ToggleGroupItem>
          </ToggleGroup>
          {tab === 'create' && githubConnection.needsGhAuth ? (
            <GithubAuthDisclaimer purpose="create a repository" />
          ) : tab === 'create' ? (
            <>
              <Field key="name">
                <FieldLabel>Repository Name</FieldLabel>
                <Input autoFocus data-autofocus value={name} onChange={event => setName(event.target.value)} />
              </Field>
              <OwnerField owner={owner} {...githubOwners} onOwnerChange={setOwner} />
              <VisibilityField label="Visibility" visibility={visibility} onVisibilityChange={setVisibility} />
            </>
          ) : (
            <Field key="url">
              <FieldLabel>Remote URL</FieldLabel>
              <Input
                autoFocus
                placeholder="https://github.com/owner/repository.git"
                value={url}
                onChange={event => setUrl(event.target.value)}
              />
            </Field>
          )}
          {error && (
            <Field>
              <FieldError className="wrap-anywhere">{error}</FieldError>
            </Field>
          )}
        </DialogContentArea>
      </ModalLayout>
    )
  },
)
