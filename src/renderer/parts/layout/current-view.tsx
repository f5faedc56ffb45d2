import { Fragment, Suspense, useCallback, useDeferredValue, useEffect, type ComponentType, type ReactNode } from 'react'

import { navigation, useNavigation, type ViewId, type ViewParams } from '../../core/navigation/index.ts'
import { views } from '../../core/views/index.ts'
import { WorkspaceContentLayout } from './workspace-layout.tsx'

const NO_PARAMS = {}

interface WorkspaceSlots {
  WrapView: ComponentType<{ children: ReactNode }>
  TitlebarSlot: ComponentType
  MainPanel: ComponentType
  currentView: ViewId
}

const PassThrough = ({ children }: { children: ReactNode }) => children

/** The saved view may come from another version of the program and be unknown here. Then the home screen is shown. */
function slotsOf(viewId: ViewId): WorkspaceSlots {
  const currentView = viewId in views ? viewId : 'home'
  return { WrapView: PassThrough, TitlebarSlot: Fragment, ...views[currentView], currentView } as WorkspaceSlots
}

/** Returns a view's parameters and a function that changes them. They are empty for a view that was never opened. */
export function useParams<V extends ViewId>(viewId: V) {
  const params: Partial<ViewParams[V]> = useNavigation(store => store.viewParamsStore[viewId] ?? NO_PARAMS)
  const setParams = useCallback(
    (update: Parameters<typeof navigation.updateViewParams<V>>[1]) => navigation.updateViewParams(viewId, update),
    [viewId],
  )
  return { params, setParams }
}

/** Shows the current view inside its wrapper. The previous view stays until the code of the new one has loaded. */
export function WorkspaceViewContent() {
  const viewId = useDeferredValue(useNavigation(store => store.currentViewId))
  const { WrapView, TitlebarSlot, MainPanel, currentView } = slotsOf(viewId)
  const { params } = useParams(currentView)
  useEffect(() => {
    navigation.setShownView(viewId)
    return () => navigation.setShownView(undefined)
  }, [viewId])
  return (
    <Suspense fallback={<div className="h-full bg-background-1" />}>
      <WrapView {...params}>
        <WorkspaceContentLayout titlebarSlot={<TitlebarSlot />} mainPanel={<MainPanel />} />
      </WrapView>
    </Suspense>
  )
}
