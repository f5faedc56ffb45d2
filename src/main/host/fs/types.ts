import type { WatchEvent } from '#shared/events.ts'

export type FileSystemErrorCode =
  | 'PATH_ESCAPE'
  | 'NOT_FOUND'
  | 'ALREADY_EXISTS'
  | 'IS_DIRECTORY'
  | 'NOT_DIRECTORY'
  | 'PERMISSION_DENIED'
  | 'INVALID_PATH'
  | 'CONNECTION_ERROR'
  | 'TIMEOUT'
  | 'UNKNOWN'

export class FileSystemError extends Error {
  override readonly name = 'FileSystemError'
  readonly code: FileSystemErrorCode
  readonly path?: string

  constructor(message: string, code: FileSystemErrorCode, path?: string) {
    super(message)
    this.code = code
    this.path = path
  }
}

export interface FileEntry {
  path: string
  /** Everything that is not a folder is a "file", a symbolic link to a folder too when it is listed. */
  type: 'dir' | 'file'
  size: number
  /** Last change of the content, in milliseconds since 1970. */
  mtime: number
  /** Last change of the status, in milliseconds since 1970. */
  ctime: number
  mode: number
}

export interface ListOptions {
  recursive?: boolean
  includeHidden?: boolean
  /** Lists also what is ignored otherwise, such as "node_modules". */
  includeIgnored?: boolean
  /** A regular expression that an entry's name must match. */
  filter?: string
  maxEntries?: number
  timeBudgetMs?: number
}

export interface ListResult {
  entries: FileEntry[]
  total: number
  truncated: boolean
  truncateReason?: 'maxEntries' | 'timeBudget'
  durationMs: number
}

export interface ReadResult {
  content: string
  truncated: boolean
  totalSize: number
  /** The modification time, read so that every later change of the file also changes it. */
  mtime: number
  /** Writing `content` back would not give the same file: it is cut or was not UTF-8 text. */
  lossy: boolean
  /** The real path of a file outside of the root, to which a link leads. Such a file is not written. */
  linkTarget?: string
}

export interface WriteResult {
  success: true
  bytesWritten: number
}

export interface SearchOptions {
  pattern?: string
  maxResults?: number
  fileExtensions?: string[]
  filePattern?: string
  caseSensitive?: boolean
}

export interface SearchMatch {
  filePath: string
  line: number
  column: number
  content: string
  preview: string
}

export interface FileSearchResult {
  matches: SearchMatch[]
  total: number
  truncated: boolean
  filesSearched: number
}

export type RemoveResult = { success: true } | { success: false; error: string }
export type ProjectConfigResult = { success: true; content?: string } | { success: false; error: string }
export type AttachmentResult =
  | { success: true; absPath: string; relPath: string; fileName: string }
  | { success: false; error: string }
export type ImageResult =
  | { success: true; dataUrl: string; mimeType: string; size: number }
  | { success: false; error: string }

export interface GlobOptions {
  /** The folder in which the pattern is expanded, relative to the root. */
  cwd?: string
  /** Wildcards also match names that begin with ".". */
  dot?: boolean
}

export interface WatchOptions {
  debounceMs?: number
  /**
   * The system allows no more watches. From now on, only changes in the folders that were passed to `update` are
   * reported, and some seconds later.
   */
  onNoWatches?: () => void
}

export interface FileWatcher {
  /** Sets the folders to watch, relative to the root. Resolves once every change in them is reported. */
  update(paths: string[]): Promise<unknown>
  /**
   * Watches folders that are part of the work although they are named like the output of tools, such as "build". Missing
   * where names make no difference.
   */
  include?(folders: string[]): Promise<unknown>
  close(): void
}

/** The files below one folder, on this machine or on an SSH host. Paths are relative to that folder. */
export interface IFileSystem {
  list(path?: string, options?: ListOptions): Promise<ListResult>
  read(path: string, maxBytes?: number): Promise<ReadResult>
  write(path: string, content: string): Promise<WriteResult>
  exists(path: string): Promise<boolean>
  stat(path: string): Promise<FileEntry | undefined>
  search(query: string, options?: SearchOptions): Promise<FileSearchResult>
  remove?(path: string, options?: { recursive?: boolean }): Promise<RemoveResult>
  getProjectConfig?(): Promise<ProjectConfigResult>
  saveProjectConfig?(content: string): Promise<ProjectConfigResult>
  saveAttachment?(sourcePath: string, subFolder?: string): Promise<AttachmentResult>
  readImage?(path: string): Promise<ImageResult>
  mkdir(path: string, options?: { recursive?: boolean }): Promise<void>
  rename(oldPath: string, newPath: string): Promise<void>
  copyPath(source: string, destination: string): Promise<void>
  importLocalPath?(sourcePath: string, destination: string): Promise<void>
  realPath(path: string): Promise<string>
  glob(pattern: string, options?: GlobOptions): Promise<string[]>
  copyFile(source: string, destination: string): Promise<void>
  watch?(callback: (events: WatchEvent[]) => void, options?: WatchOptions): FileWatcher
  /** Copies a file of this machine to the host; only file systems of SSH hosts have it. */
  copyLocalFile?(sourcePath: string, destination: string): Promise<void>
}

/** Whether the files lie on an SSH host. */
export function isOnHost(fs: IFileSystem): boolean {
  return fs.copyLocalFile !== undefined
}
