import { useState } from 'react'

import { stripGitSuffix } from '#shared/github-repository.ts'
import { basenameFromAnyPath, lastName } from '#shared/paths.ts'
import { findFolderNameFault } from '#shared/projects.ts'

import { PLATFORM } from '../../core/platform/index.ts'
import type { ProjectCreationRequest } from '../../stores/projects/index.ts'
import type { RepositoryVisibility } from '../pickers/index.ts'

/** Returns the name that git gives to a clone. */
export function extractRepoName(url: string): string {
  return lastName(stripGitSuffix(url))
}

/** The input for one way of adding a project. It is kept while another way is shown. */
interface ProjectMode {
  /** Undefined while something is missing. */
  request: ProjectCreationRequest | undefined
}

export interface PickMode extends ProjectMode {
  path: string
  setPath: (path: string) => void
  /** Names the project after its repository, unless the person has named it. */
  suggestName: (rootPath: string) => void
  name: string
  setName: (name: string) => void
  initGitRepository: boolean
  setInitGitRepository: (isOn: boolean) => void
}

/** `before` is what was typed for an earlier try. */
export function usePickMode(before?: ProjectCreationRequest): PickMode {
  const typed = before?.mode === 'pick' ? before : undefined
  const [path, setPath] = useState(typed?.path ?? '')
  const [name, setName] = useState(typed?.name ?? '')
  const [isNameEdited, setNameEdited] = useState(typed !== undefined)
  const [initGitRepository, setInitGitRepository] = useState(typed?.initGitRepository ?? false)
  const isValid = name.trim() !== '' && path.trim() !== ''
  return {
    path,
    setPath(next) {
      setPath(next)
      // The person agreed to this for the previous folder only.
      setInitGitRepository(false)
      if (!isNameEdited) setName(basenameFromAnyPath(next) || name)
    },
    suggestName(rootPath) {
      if (!isNameEdited) setName(basenameFromAnyPath(rootPath) || name)
    },
    name,
    setName(next) {
      setName(next)
      setNameEdited(true)
    },
    initGitRepository,
    setInitGitRepository,
    request: isValid ? { mode: 'pick', name: name.trim(), path: path.trim(), initGitRepository } : undefined,
  }
}

/** For the modes that create a new folder for the project. */
interface NewFolder {
  /** Also the name of the folder. */
  name: string
  setName: (name: string) => void
  nameFault: string | undefined
  /** The folder in which it is created. */
  path: string
  /** Undefined restores the default. */
  setPath: (path: string | undefined) => void
}

export interface NewMode extends ProjectMode, NewFolder {
  repositoryName: string
  setRepositoryName: (name: string) => void
  owner: string | undefined
  setOwner: (owner: string) => void
  /** Whether all but the owner is there. */
  lacksOnlyOwner: boolean
  visibility: RepositoryVisibility
  setVisibility: (visibility: RepositoryVisibility) => void
}

export function useNewMode(
  defaultDirectory: string,
  owners: readonly string[],
  before?: ProjectCreationRequest,
): NewMode {
  const typed = before?.mode === 'new' ? before : undefined
  const [name, setName] = useState(typed?.name ?? '')
  const [repositoryName, setRepositoryName] = useState(typed?.repositoryName ?? '')
  const [isRepositoryNameEdited, setRepositoryNameEdited] = useState(typed !== undefined)
  const [chosenOwner, setOwner] = useState(typed?.repositoryOwner)
  const [visibility, setVisibility] = useState<RepositoryVisibility>(typed?.repositoryVisibility ?? 'private')
  const [chosenPath, setPath] = useState(typed?.path)
  const path = chosenPath ?? defaultDirectory
  const owner = chosenOwner ?? owners[0]
  const nameFault = name.trim() ? findFolderNameFault(name.trim(), PLATFORM) : undefined
  const isTyped = Boolean(name.trim() && !nameFault && repositoryName.trim() && path.trim())
  return {
    name,
    setName(next) {
      setName(next)
      if (!isRepositoryNameEdited) setRepositoryName(next)
    },
    nameFault,
    repositoryName,
    setRepositoryName(next) {
      setRepositoryName(next)
      setRepositoryNameEdited(true)
      setName(next)
    },
    owner,
    setOwner,
    lacksOnlyOwner: isTyped && !owner,
    visibility,
    setVisibility,
    path,
    setPath,
    request:
      isTyped && owner
        ? {
            mode: 'new',
            name: name.trim(),
            path: path.trim(),
            repositoryName: repositoryName.trim(),
            repositoryOwner: owner,
            repositoryVisibility: visibility,
          }
        : undefined,
  }
}

export interface CloneMode extends ProjectMode, NewFolder {
  repositoryUrl: string
  setRepositoryUrl: (url: string) => void
}

export function useCloneMode(defaultDirectory: string, before?: ProjectCreationRequest): CloneMode {
  const typed = before?.mode === 'clone' ? before : undefined
  const [repositoryUrl, setRepositoryUrl] = useState(typed?.repositoryUrl ?? '')
  const [name, setName] = useState(typed?.name ?? '')
  const [isNameEdited, setNameEdited] = useState(
    typed !== undefined && typed.name !== extractRepoName(typed.repositoryUrl),
  )
  const [chosenPath, setPath] = useState(typed?.path)
  const path = chosenPath ?? defaultDirectory
  const nameFault = name.trim() ? findFolderNameFault(name.trim(), PLATFORM) : undefined
  const isValid = Boolean(name.trim() && !nameFault && repositoryUrl.trim() && path.trim())
  return {
    repositoryUrl,
    setRepositoryUrl(next) {
      setRepositoryUrl(next)
      if (!isNameEdited) setName(extractRepoName(next))
    },
    name,
    setName(next) {
      setName(next)
      setNameEdited(true)
    },
    nameFault,
    path,
    setPath,
    request: isValid
      ? { mode: 'clone', name: name.trim(), path: path.trim(), repositoryUrl: repositoryUrl.trim() }
      : undefined,
  }
}
