export interface FolderWatch {
  /** Resolves once every change is reported. Fails when the folder can't be watched. */
  readonly ready: Promise<unknown>
  /** Watches these folders too, in spite of their names. Resolves once every change in them is reported. */
  include(folders: readonly string[]): Promise<unknown>
  /** Nothing is reported after this call. */
  close(): void
}

export interface SystemWatchOptions {
  ignoredNames: ReadonlySet<string>
  /** The paths of folders that are watched in spite of their names. They are added here before a call of `include`. */
  exceptions: ReadonlySet<string>
  isNeedless?: (path: string) => boolean
  /** An entry appeared, went away or was replaced; or the content of one changed. */
  touch: (path: string, what: 'entry' | 'content') => void
  /** Changes anywhere in the folder were missed, but from now on they are reported again. */
  onMissed: () => void
  onError: (error: Error) => void
}
