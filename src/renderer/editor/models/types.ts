/** A working copy: the folder of a task. */
export interface WorkingCopy {
  projectId: string
  workspaceId: string
}

/** A file of a working copy. */
export interface FileAddress extends WorkingCopy {
  /** Relative to the working copy's folder. */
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
