import { reaction } from 'mobx'
import { useSyncExternalStore } from 'react'

import { navigation, type NavigationStore } from './navigation-store.ts'

/** Subscribes any component to the navigation, even if it is no MobX observer. */
export function useNavigation<T>(read: (store: NavigationStore) => T): T {
  return useSyncExternalStore(
    onChange => reaction(() => read(navigation), onChange),
    () => read(navigation),
  )
}

/** Whether this task's screen is currently shown. */
export function useIsActiveTask(taskId: string): boolean {
  return useNavigation(store => store.shownTask?.taskId === taskId)
}
