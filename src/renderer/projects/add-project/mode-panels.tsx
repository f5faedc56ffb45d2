import type { ReactNode } from 'react'

import { findAddressFault } from '#shared/addresses.ts'
import { isSamePath } from '#shared/paths.ts'

import {
  Field,
  FieldDescription,
  FieldError,
  FieldGroup,
  FieldLabel,
  FieldTitle,
  Input,
  Separator,
  Switch,
} from '../../core/ui/index.ts'
import { OwnerField, VisibilityField, type GithubOwners } from '../pickers/index.ts'
import type { CloneMode, NewMode, PickMode } from './project-modes.ts'

/** Renders the picker for a folder on the chosen machine. */
export type DirectoryField = (props: { label: string; path: string; onPathChange: (path: string) => void }) => ReactNode

interface PickExistingPanelProps {
  mode: PickMode
  directory: DirectoryField
  isGitOffered: boolean
  problem: string | undefined
  /** The top folder of the repository that the folder is in. */
  repository: string | undefined
}

export function PickExistingPanel({ mode, directory, isGitOffered, problem, repository }: PickExistingPanelProps) {
  return (
    <FieldGroup>
      <Field>
        <FieldTitle>Directory</FieldTitle>
        {directory({ label: 'Directory', path: mode.path, onPathChange: mode.setPath })}
        {problem && <FieldError className="wrap-anywhere">{problem}</FieldError>}
        {repository !== undefined && !isSamePath(repository, mode.path) && (
          <FieldDescription className="wrap-anywhere">
            This folder is part of the repository {repository}, which is added as a whole.
          </FieldDescription>
        )}
      </Field>
      <Field>
        <FieldLabel>Name</FieldLabel>
        <Input
          placeholder="Enter a project name"
          value={mode.name}
          onChange={event => mode.setName(event.target.value)}
        />
      </Field>
      {isGitOffered && (
        <Field className="rounded-panel border border-border-control p-3">
          <FieldDescription>This directory is not a git repository.</FieldDescription>
          <div className="flex items-center gap-2">
            <Switch checked={mode.initGitRepository} onCheckedChange={mode.setInitGitRepository} />
            <FieldLabel className="font-normal">Initialize git repository</FieldLabel>
          </div>
        </Field>
      )}
    </FieldGroup>
  )
}

interface NewFolderFieldsProps {
  mode: NewMode | CloneMode
  directory: DirectoryField
  directoryLabel: string
}

function NewFolderFields({ mode, directory, directoryLabel }: NewFolderFieldsProps) {
  return (
    <>
      <Separator />
      <Field invalid={Boolean(mode.nameFault)}>
        <FieldLabel>Project Name</FieldLabel>
        <Input
          placeholder="Enter a project name"
          value={mode.name}
          onChange={event => mode.setName(event.target.value)}
        />
        {mode.nameFault && <FieldError>{mode.nameFault}</FieldError>}
      </Field>
      <Field>
        <FieldTitle>{directoryLabel}</FieldTitle>
        {directory({ label: directoryLabel, path: mode.path, onPathChange: mode.setPath })}
      </Field>
    </>
  )
}

interface CreateNewPanelProps extends NewFolderFieldsProps {
  mode: NewMode
  github: GithubOwners
}

export function CreateNewPanel({ mode, github, ...folder }: CreateNewPanelProps) {
  return (
    <FieldGroup>
      <Field>
        <FieldLabel>Repository Name</FieldLabel>
        <Input
          autoFocus
          data-autofocus
          placeholder="Enter a repository name"
          value={mode.repositoryName}
          onChange={event => mode.setRepositoryName(event.target.value)}
        />
      </Field>
      <div className="grid grid-cols-2 gap-3">
        <OwnerField owner={mode.owner} {...github} onOwnerChange={mode.setOwner} />
        <VisibilityField label="Privacy" visibility={mode.visibility} onVisibilityChange={mode.setVisibility} />
      </div>
      <NewFolderFields mode={mode} {...folder} />
    </FieldGroup>
  )
}

export function ClonePanel({ mode, ...folder }: NewFolderFieldsProps & { mode: CloneMode }) {
  const fault = findAddressFault(mode.repositoryUrl)
  return (
    <FieldGroup>
      <Field>
        <FieldLabel>Repository URL</FieldLabel>
        <Input
          autoFocus
          data-autofocus
          placeholder="Enter a repository URL"
          value={mode.repositoryUrl}
          onChange={event => mode.setRepositoryUrl(event.target.value)}
        />
        {fault && <FieldDescription>{fault}</FieldDescription>}
      </Field>
      <NewFolderFields mode={mode} {...folder} />
    </FieldGroup>
  )
}
