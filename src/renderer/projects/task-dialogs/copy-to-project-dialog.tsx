/*
 * Lets the user pick another local project, one of its worktrees and whether to copy or link, then
 * sends the request to the main process. The choice of a project starts a query for its
 * workspaces, and the field for the worktree appears only if there are some. Submitting goes
 * through `useSubmission`, which supplies the error and the busy state that the dialog shows.
 * `onSuccess` is called only after the request has succeeded.
 */
import { useQuery } from '@tanstack/react-query'
import { observer } from 'mobx-react-lite'
import { useState } from 'react'

import { lastName } from '#shared/paths.ts'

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
  FieldGroup,
  FieldLabel,
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
  Switch,
} from '../../core/ui/index.ts'
import { getProjectManagerStore } from '../../stores/app-state/index.ts'

/** Represents the project's own folder among the workspaces of its tasks. */
const PROJECT_ROOT = ''

/** Copies files of a task to another local project, or creates links to them there. */
export const CopyToProjectModal = observer(
  ({ sourcePaths, projectId, workspaceId, onSuccess, onClose }: ModalProps<'copyToProjectModal'>) => {
    // While this is `null`, the query for workspaces is held back and the button is disabled.
    const [destinationId, setDestinationId] = useState<string | null>(null)
    // Starts at the project's own folder, so a project without other workspaces needs no second
    // choice.
    const [destinationWorkspaceId, setDestinationWorkspaceId] = useState(PROJECT_ROOT)
    const [isLink, setLink] = useState(false)
    const { isSubmitting, error, submit, clearError } = useSubmission()
    // The empty default covers the time before a project is chosen and while its answer is
    // awaited.
    const { data: workspaces = [] } = useQuery({
      queryKey: ['copy-to-project', destinationId],
      queryFn: async () => {
        // The `!` holds because `enabled` keeps the query from running without a destination.
        const answer = await rpc.fs.listProjectWorkspaces(destinationId!)
        // A refused request looks like a project without workspaces: the worktree field stays
        // hidden and the project's own folder remains the destination.
        return answer.success ? answer.data : []
      },
      enabled: destinationId !== null,
      // Not cached, because the project's tasks may have changed since the last dialog.
      gcTime: 0,
    })

    const manager = getProjectManagerStore()
    // Filters and maps in one pass: an empty array drops the project. The source project is left
    // out, and so is one that isn't local or has no data yet.
    const projects = [...manager.projects.values()].flatMap(project =>
      project.id !== projectId && project.data?.type === 'local'
        ? [{ value: project.id, label: manager.labelOf(project) }]
        : [],
    )
    // The project's own folder comes first and is in the list even without workspaces, so the
    // initial value has a label.
    const folders = [
      { value: PROJECT_ROOT, label: 'Project root' },
      ...workspaces.map(each => ({ value: each.workspaceId, label: each.taskName })),
    ]
    // The default only satisfies the type, because the path is used just when there is exactly
    // one.
    const [firstPath = ''] = sourcePaths
    // One path is shown by its last name in quotes, three as "3 items".
    const what = sourcePaths.length === 1 ? `"${lastName(firstPath)}"` : `${sourcePaths.length} items`

    function chooseProject(id: string | null): void {
      setDestinationId(id)
      // A workspace id belongs to one project. Keeping it after a change would send the id of a
      // folder that the new project doesn't have.
      setDestinationWorkspaceId(PROJECT_ROOT)
      clearError()
    }

    function copy(): void {
      // Also narrows `destinationId` to a string for the request below.
      if (destinationId === null) return
      void submit(async () => {
        // The marker is for the select only. The main process gets `undefined` for the project's
        // own folder and an id for the workspace of a task.
        const folder = destinationWorkspaceId === PROJECT_ROOT ? undefined : destinationWorkspaceId
        // If the call or `dataOf` throws, `onSuccess` is skipped and the dialog stays open with
        // the choices, so the user can try again.
        dataOf(await rpc.fs.copyToProject(projectId, workspaceId, sourcePaths, destinationId, isLink, folder))
        onSuccess()
      })
    }

    return (
      <>
        <DialogHeader showCloseButton={false}>
          <DialogTitle className="wrap-anywhere">Copy {what} to project</DialogTitle>
        </DialogHeader>
        <DialogContentArea>
          <FieldGroup>
            <Field>
              <FieldLabel>Destination project</FieldLabel>
              <Select items={projects} value={destinationId} onValueChange={chooseProject}>
                <SelectTrigger data-autofocus className="w-full" disabled={projects.length === 0}>
                  <SelectValue placeholder="Select a project..." />
                </SelectTrigger>
                <Choices choices={projects} />
              </Select>
              {projects.length === 0 && <FieldDescription>No other local projects available.</FieldDescription>}
            </Field>
            {workspaces.length > 0 && (
              <Field>
                <FieldLabel>Destination worktree</FieldLabel>
                <Select
                  items={folders}
                  value={destinationWorkspaceId}
                  onValueChange={id => setDestinationWorkspaceId(id ?? PROJECT_ROOT)}
                >
                  <SelectTrigger className="w-full">
                    <SelectValue />
                  </SelectTrigger>
                  <Choices choices={folders} />
                </Select>
              </Field>
            )}
            <Field>
              <Field orientation="horizontal">
                <Switch size="sm" checked={isLink} onCheckedChange={setLink} />
                <FieldLabel className="font-normal">Create symlink</FieldLabel>
              </Field>
              {isLink && (
                <FieldDescription>Changes to the original will reflect in the destination project.</FieldDescription>
              )}
              {error && <FieldError className="wrap-anywhere">{error}</FieldError>}
            </Field>
          </FieldGroup>
        </DialogContentArea>
        <DialogFooter>
          <Button variant="outline" onClick={onClose}>
            Cancel
          </Button>
          <ConfirmButton disabled={destinationId === null || isSubmitting} onClick={copy}>
            {isLink ? (isSubmitting ? 'Linking...' : 'Create symlink') : isSubmitting ? 'Copying...' : 'Copy'}
          </ConfirmButton>
        </DialogFooter>
      </>
    )
  },
)

/**
 * The options of both selects. Each `value` is also the React key, so it must be unique within its
 * list.
 */
function Choices({ choices }: { choices: Array<{ value: string; label: string }> }) {
  return (
    <SelectContent>
      {choices.map(({ value, label }) => (
        <SelectItem key={value} value={value}>
          {label}
        </SelectItem>
      ))}
    </SelectContent>
  )
}
