export { ChangesViewStore, type ChangesSection, type FormSection } from './changes-view-store.ts'
export type { CommitAction, CommitMessage } from './commit-store.ts'
export { DiffTabLifecycleStore } from './diff-tab-lifecycle-store.ts'
export { DiffViewStore, type DiffViewSnapshot } from './diff-view-store.ts'
export {
  uncommittedTarget,
  type DiffComparison,
  type DiffGroup,
  type DiffTarget,
  type TypedTexts,
} from './diff-target.ts'
