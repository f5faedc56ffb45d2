import type { GitRef } from '#shared/git.ts'

/** A file of a task's working copy. */
export interface FileAddress {
  projectId: string
  workspaceId: string
  /** Relative to the workspace's folder. */
  filePath: string
}

/** Keeps a text in memory for whoever shows it. Each holder has its own, and ends just that. */
export interface ModelHandle {
  /** `file:` for the text that is edited, `git:` for one that git keeps. */
  readonly uri: string
  /** Settles when the text is there, or when it is known why not. It never fails: `modelStates` says how it went. */
  readonly loaded: Promise<void>
  /** May be called twice. Text that is not saved stays, whoever lets go of it. */
  release(): void
}

/** The texts of all open files and diffs: `modelRegistry`. It does not need the code editor, which comes later. */
export interface TextModels {
  /** With a ref, the text is the one that git has there; without, the file's own, which can be edited. */
  registerModel(file: FileAddress, ref?: GitRef): ModelHandle
  /**
   * The text as it is now, typed text included, without a byte-order mark and with "\n" at the end of lines. Nothing
   * while there is none. Who observes it hears of each change.
   */
  getValue(uri: string): string | undefined
}
