import type { FileEntry, RemoveResult } from '../../host/fs/index.ts'

/** Files and folders of the machine that holds a project's repository, by absolute paths. */
export interface WorktreeHost {
  /** The same text for every project of one machine. */
  readonly machine: string
  /** False only when there is nothing at the path; a path that can't be looked at is a failure. */
  existsAbsolute(path: string): Promise<boolean>
  mkdirAbsolute(folder: string, options?: { recursive?: boolean }): Promise<void>
  /** Takes a link away, never what it points to. */
  removeAbsolute(path: string, options?: { recursive?: boolean }): Promise<RemoveResult>
  renameAbsolute(from: string, to: string): Promise<void>
  realPathAbsolute(path: string): Promise<string>
  /** The matches are relative to `cwd`. */
  globAbsolute(pattern: string, options: { cwd: string; dot?: boolean }): Promise<string[]>
  copyFileAbsolute(source: string, destination: string): Promise<void>
  /** Follows links; undefined when there is no such entry. */
  statAbsolute(path: string): Promise<FileEntry | undefined>
  /**
   * The folders with a `.git` entry, of whatever kind, at any depth below the folder or the folder itself.
   * What lies in a folder that was found is not looked at, unless it is the one that was asked about.
   */
  workingCopiesIn(folder: string): Promise<string[]>
  /** None for a file that is missing. */
  readLinesAbsolute(file: string): Promise<string[]>
  /** Makes a missing file. */
  appendLinesAbsolute(file: string, lines: string[]): Promise<void>
}
