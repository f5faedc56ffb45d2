export { navigationHistory, projectOf, type HistoryEntry } from './history-store.ts'
export { navigation, viewEvents } from './navigation-store.ts'
export type { ViewId, ViewParams } from './views.ts'
export { useIsActiveTask, useNavigation } from './use-navigation.ts'
