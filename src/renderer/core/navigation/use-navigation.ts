import { reaction } from 'mobx'
import { useSyncExternalStore } from 'react'

import { navigation, type NavigationStore } from './navigation-store.ts'

/** Follows the navigation in any component, also in one that is no observer. */
export function useNavigation<T>(read: (store: NavigationStore) => T): T {
  return useSyncExternalStore(
    onChange => reaction(() => read(navigation), onChange),
    () => read(navigation),
  )
}

/** Whether this task's screen is the one that the person sees. */
export function useIsActiveTask(taskId: string): boolean {
  return useNavigation(store => store.shownTask?.taskId === taskId)
}
