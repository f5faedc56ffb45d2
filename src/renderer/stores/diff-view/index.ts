export { ChangesViewStore, type ChangesSection } from './changes-view-store.ts'
export { DiffTabLifecycleStore, type DiffTabs } from './diff-tab-lifecycle-store.ts'
export { DiffViewStore, type DiffViewSnapshot } from './diff-view-store.ts'
export type { DiffGroup, DiffTarget } from './diff-target.ts'
