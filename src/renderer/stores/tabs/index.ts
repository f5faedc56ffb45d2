export {
  reorderTabIds,
  setNextTabActive,
  setPreviousTabActive,
  setTabActive,
  setTabActiveIndex,
  type TabStripState,
} from './tab-strip.ts'
export { getDefaultRenderer, type FileTabStore } from './tab-entries.ts'
export { TabManagerStore, type ResolvedTab, type TabManagerSnapshot } from './tab-manager-store.ts'
