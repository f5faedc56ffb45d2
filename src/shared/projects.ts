import type { Failure } from './result.ts'

interface ProjectRecord {
  id: string
  name: string
  /** The repository's top folder, on this machine or on the SSH host. */
  path: string
  description: string | null
  /** A picture as a data URL. */
  logo: string | null
  baseRef: string
  createdAt: string
  updatedAt: string
}

export interface LocalProject extends ProjectRecord {
  type: 'local'
}

export interface SshProject extends ProjectRecord {
  type: 'ssh'
  /** Null once the saved connection has been deleted. */
  connectionId: string | null
}

export type Project = LocalProject | SshProject

export interface ProjectMeta {
  name: string
  description: string | null
  tags: string[]
}

export interface ProjectPathStatus {
  isDirectory: boolean
  isGitRepo: boolean
  /** The top folder of the repository that the folder is in. */
  rootPath?: string
  /** Git's message when it can't tell, for example because the folder belongs to another user. */
  problem?: string
}

export type OpenProjectError =
  | Failure<'error'>
  | (Failure<'path-not-found'> & { path: string })
  | (Failure<'ssh-disconnected'> & { connectionId: string | null })

export interface NewProject {
  id?: string
  name: string
  /** The top folder of the repository, or any folder in it. */
  path: string
  /** Initialises a git repository if there is none. */
  initGitRepository?: boolean
}

/** Returns why a new folder can not have this name, or undefined if it can. A name must not lead to another folder. */
export function findFolderNameFault(name: string, system?: string): string | undefined {
  if (name === '.' || name === '..') return 'The name can not be only dots'
  // oxlint-disable-next-line no-control-regex -- they are what is looked for
  if (/[/\\\x00-\x1f]/.test(name)) return 'The name can not contain slashes'
  // Windows leaves out such a dot for most programs, so they would not find the folder.
  if (system === 'win32' && name.endsWith('.')) return 'The name can not end with a dot'
  return undefined
}
