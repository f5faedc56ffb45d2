import { observable } from 'mobx'

export type ModelStatus = 'loading' | 'ready' | 'error' | 'too-large'

/**
 * How the texts of open files are, by their addresses. Kept by the editor, whose code is large; whoever only wants to
 * know looks here.
 */
export const modelStates = {
  status: observable.map<string, ModelStatus>(),
  /** In bytes, of files that are too large to open. */
  totalSizes: observable.map<string, number>(),
  /** Addresses of edited texts that are not saved. */
  dirtyUris: observable.set<string>(),
}
