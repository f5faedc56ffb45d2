export { navigationHistory, type HistoryEntry, type NavigationHistoryStore } from './history-store.ts'
export { navigation, viewEvents, type NavigationStore } from './navigation-store.ts'
export type { ViewId, ViewParams } from './views.ts'
export { useIsActiveTask, useNavigation } from './use-navigation.ts'
