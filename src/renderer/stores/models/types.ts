/** The folder that a task works in. */
export interface WorkingCopy {
  projectId: string
  workspaceId: string
}

/** A file of a working copy. */
export interface FileAddress extends WorkingCopy {
  /** Relative to the working copy's folder. */
  filePath: string
}

/** Keeps a text in memory. Each caller gets its own handle. */
export interface ModelHandle {
  /** `file:` for the text that is edited, `git:` for a version in git. */
  readonly uri: string
  /** Resolves when the text has loaded or failed to load. Never rejects; see `modelStates` for the result. */
  readonly loaded: Promise<void>
  /** Can be called more than once. Unsaved text is kept even without a handle. */
  release(): void
}
