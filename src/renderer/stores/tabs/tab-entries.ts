import type { ChangeStatus, GitRef, ObjectRef } from '#shared/git.ts'

import { getFileKind, type FileKind } from '../../editor/model-addresses/index.ts'
import type { DiffGroup } from '../diff-view/index.ts'

interface TabEntry {
  readonly tabId: string
  /** The next thing that is only looked at takes its place. */
  isPreview: boolean
}

export interface ConversationTabEntry extends TabEntry {
  kind: 'conversation'
  conversationId: string
}

export interface FileTabStore extends TabEntry {
  kind: 'file'
  /** Relative to the workspace's folder. */
  path: string
  fileKind: FileKind
  renderer: FileRenderer
  /** Of a picture: its data URL. */
  content: string
  /** A picture is still being read. */
  isLoading: boolean
  /** In bytes, of a file that is too large to open. */
  totalSize: number | null
}

/** How the main area shows a file. */
export interface FileRenderer {
  kind: 'text' | 'markdown' | 'markdown-source' | 'image' | 'binary' | 'too-large' | 'file-error'
}

export interface DiffTabStore extends TabEntry {
  kind: 'diff'
  readonly path: string
  readonly oldPath?: string
  diffGroup: DiffGroup
  originalRef: GitRef
  modifiedRef?: ObjectRef
  prNumber?: number
  status?: ChangeStatus
}

export type AnyTabEntry = ConversationTabEntry | FileTabStore | DiffTabStore

/** What is kept of a tab. The rest follows from it. */
export type TabSnapshot =
  | ConversationTabEntry
  | Pick<FileTabStore, 'kind' | 'tabId' | 'path' | 'isPreview'>
  | DiffTabStore

/** What a tab has of its file before anything has been read. */
export function fileFields(path: string): Omit<FileTabStore, 'kind' | 'tabId' | 'isPreview'> {
  const fileKind = getFileKind(path)
  const isImage = fileKind === 'image'
  return { path, fileKind, renderer: getDefaultRenderer(fileKind), content: '', isLoading: isImage, totalSize: null }
}

export function getDefaultRenderer(fileKind: FileKind): FileRenderer {
  if (fileKind === 'markdown' || fileKind === 'image' || fileKind === 'binary') return { kind: fileKind }
  return { kind: 'text' }
}
