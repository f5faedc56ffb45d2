import { observable } from 'mobx'

/** "missing" means that the file does not exist, and "error" that it could not be read. */
export type ModelStatus = 'loading' | 'ready' | 'missing' | 'error' | 'too-large'

/**
 * The states of open files and diffs, by URI. The editor updates them. They are kept apart from it because its code is
 * large and many parts of the window only need these states.
 */
export const modelStates = {
  /** Files on disk have a `disk:` URI, and texts in git a `git:` URI. */
  status: observable.map<string, ModelStatus>(),
  /** Size in bytes of texts that are too large to open. */
  totalSizes: observable.map<string, number>(),
  /** Why a text could not be read. */
  failures: observable.map<string, string>(),
  /** Why a file can only be read. The key is the URI of the edited text, as for all fields below. */
  readOnlyReasons: observable.map<string, string>(),
  /** Texts with unsaved changes, including those of files that are not open. */
  dirtyUris: observable.set<string>(),
  /** Texts with unsaved changes whose file was changed by others too. Their changes are not shown. */
  conflictUris: observable.set<string>(),
  /** Files that do not exist on disk, even if they have unsaved text. */
  goneUris: observable.set<string>(),
  /** When the person has last saved a text, as `performance.now()` told it. */
  saveTimes: new Map<string, number>(),
  /** Incremented with each change of a text, whoever made it. */
  versions: observable.map<string, number>(),
}
