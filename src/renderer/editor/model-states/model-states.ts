import { observable } from 'mobx'

/** "missing" says that there is no such file there, and "error" that nobody can tell. */
export type ModelStatus = 'loading' | 'ready' | 'missing' | 'error' | 'too-large'

/**
 * How the texts of open files are, by their addresses. Kept by the editor, whose code is large; whoever only wants to
 * know looks here.
 */
export const modelStates = {
  /** Of a file on the disk by its `disk:` address, of a text in git by its `git:` address. */
  status: observable.map<string, ModelStatus>(),
  /** In bytes, of texts that are too large to open. */
  totalSizes: observable.map<string, number>(),
  /** Why a text could not be read. */
  failures: observable.map<string, string>(),
  /** Why a file can be read here, and not be edited. By the address of its edited text, as all that follows. */
  readOnlyReasons: observable.map<string, string>(),
  /** Texts that are not saved, also those of files that are not open. */
  dirtyUris: observable.set<string>(),
  /** Of files that are not there, whatever is typed in them. */
  goneUris: observable.set<string>(),
  /** Counts the changes of each text, whoever made them. */
  versions: observable.map<string, number>(),
}
