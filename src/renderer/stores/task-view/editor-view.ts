import { observable, runInAction } from 'mobx'

import type { TabManagerStore } from '../tabs/index.ts'

/** What is kept of a task's editor. */
export interface EditorViewSnapshot {
  /** Folders that are open in the file tree. */
  expandedPaths?: string[]
}

/** The files of a task that are open in its editor. Paths are relative to the workspace's folder. */
export interface EditorView {
  /** Folders that are open in the file tree, which changes this itself. */
  readonly expandedPaths: Set<string>
  readonly snapshot: EditorViewSnapshot
  restoreSnapshot(snapshot: EditorViewSnapshot): void
  /** Whether something is typed in it that is not saved. Also of files that have no tab any more. */
  hasUnsavedText(path: string): boolean
  /** Tells the person of a failure, and asks when the file was changed by others meanwhile. */
  saveFile(path: string): Promise<void>
  saveAllFiles(): Promise<void>
  /** For one that could not be read. */
  readAgain(path: string): void
  /** After a file or a folder was renamed: tabs go along, with text that is not saved. */
  moveFiles(from: string, to: string): void
  dispose(): void
}

/** Put here by the editor's own `register.ts`: its code comes later than the first task. */
export const editorViewMaker: {
  make: (tabs: TabManagerStore, projectId: string, workspaceId: string) => EditorView
} = { make: keepFolders }

/** Without an editor there is no text to lose. */
function keepFolders(tabs: TabManagerStore): EditorView {
  const expandedPaths = observable.set<string>()
  return {
    expandedPaths,
    get snapshot() {
      return { expandedPaths: [...expandedPaths] }
    },
    restoreSnapshot: saved => runInAction(() => expandedPaths.replace(saved.expandedPaths ?? [])),
    hasUnsavedText: () => false,
    saveFile: () => Promise.resolve(),
    saveAllFiles: () => Promise.resolve(),
    readAgain: () => {},
    moveFiles: (from, to) => tabs.moveFiles(from, to),
    dispose: () => {},
  }
}
