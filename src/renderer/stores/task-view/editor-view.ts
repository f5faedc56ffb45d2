import type { TabManagerStore } from '../tabs/index.ts'

/** What is kept of a task's editor. */
export interface EditorViewSnapshot {
  /** Folders that are open in the file tree. */
  expandedPaths?: string[]
}

/** What the task's view needs of the editor that shows its files. */
export interface EditorView {
  readonly snapshot: EditorViewSnapshot
  restoreSnapshot(snapshot: EditorViewSnapshot): void
  dispose(): void
}

/** Put here by the editor's own `register.ts`: its code comes later than the first task. */
export const editorViewMaker: {
  make: (tabs: TabManagerStore, projectId: string, workspaceId: string) => EditorView
} = { make: keepSnapshot }

/** Without an editor, what was saved of it stays as it is. */
function keepSnapshot(): EditorView {
  let snapshot: EditorViewSnapshot = {}
  return {
    get snapshot() {
      return snapshot
    },
    restoreSnapshot: saved => {
      snapshot = saved
    },
    dispose: () => {},
  }
}
