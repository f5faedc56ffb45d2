import type { ChangeStatus, GitRef, ObjectRef } from '#shared/git.ts'

import type { DiffGroup, DiffTarget } from '../diff-view/index.ts'
import { getFileKind, type FileKind } from '../model-addresses/index.ts'

interface TabEntry {
  readonly tabId: string
  /** The next preview replaces this tab. */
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
  /** The data URL of an image. */
  content: string
  /** Why there is no image. */
  failure: string | undefined
  /** Whether an image is still loading. */
  isLoading: boolean
  /** Size in bytes of a file that is too large to open. */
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

/** The saved part of a tab. The other fields are derived from it. */
export type TabSnapshot =
  | ConversationTabEntry
  | Pick<FileTabStore, 'kind' | 'tabId' | 'path' | 'isPreview'>
  | DiffTabStore

/** Returns the initial fields of a file's tab. */
export function fileFields(path: string): Omit<FileTabStore, 'kind' | 'tabId' | 'isPreview'> {
  const fileKind = getFileKind(path)
  const isImage = fileKind === 'image'
  return {
    path,
    fileKind,
    renderer: getDefaultRenderer(fileKind),
    content: '',
    failure: undefined,
    isLoading: isImage,
    totalSize: null,
  }
}

export function getDefaultRenderer(fileKind: FileKind): FileRenderer {
  if (fileKind === 'markdown' || fileKind === 'image' || fileKind === 'binary') return { kind: fileKind }
  return { kind: 'text' }
}

export function makeDiffTab(
  { path, oldPath, group, originalRef, modifiedRef, prNumber }: DiffTarget,
  tab: Pick<DiffTabStore, 'status' | 'isPreview'>,
): DiffTabStore {
  return { kind: 'diff', tabId: newId(), path, oldPath, diffGroup: group, originalRef, modifiedRef, prNumber, ...tab }
}

export function newConversationTab(conversationId: string): ConversationTabEntry {
  return { kind: 'conversation', tabId: newId(), conversationId, isPreview: false }
}

export function newId(): string {
  return crypto.randomUUID()
}
