import type { FileEntry, RemoveResult } from '../../host/fs/index.ts'

/** Access to the files of the machine that has a project's repository, by absolute paths. */
export interface WorktreeHost {
  /** Identifies the machine. It is the same for all its projects. */
  readonly machine: string
  /** Returns false only when nothing exists at the path. Throws when that can't be found out. */
  existsAbsolute(path: string): Promise<boolean>
  /** Creates missing parents too. */
  mkdirAbsolute(folder: string): Promise<void>
  /** Removes a link itself, never its target. */
  removeAbsolute(path: string, options?: { recursive?: boolean }): Promise<RemoveResult>
  renameAbsolute(from: string, to: string): Promise<void>
  /** The path with all links resolved. The last parts of it need not exist yet. */
  realPathAbsolute(path: string): Promise<string>
  /** The returned paths are relative to `cwd`. */
  globAbsolute(pattern: string, options: { cwd: string; dot?: boolean }): Promise<string[]>
  /**
   * Copies files to the same places in another folder. Throws at the end if that was not possible for some of them. The
   * paths are relative to both folders.
   */
  copyFilesAbsolute(paths: string[], folders: { from: string; to: string }): Promise<void>
  /** Follows links; undefined when there is no such entry. */
  statAbsolute(path: string): Promise<FileEntry | undefined>
  /**
   * Finds the folders with a `.git` entry of any kind: this folder and all below it. Does not search inside the found
   * folders, except for this one. All links in the returned paths are resolved. Returns an empty list for a missing
   * folder.
   */
  workingCopiesIn(folder: string): Promise<string[]>
  /** Replaces a file in one step, so that nobody reads half of it. */
  replaceAbsolute(file: string, text: string): Promise<void>
  /** Returns an empty list for a missing file. */
  readLinesAbsolute(file: string): Promise<string[]>
  /** Appends the lines that the file does not have yet. Creates a missing file. */
  addLinesAbsolute(file: string, lines: string[]): Promise<void>
}
