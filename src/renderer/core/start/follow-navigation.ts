import { compareStructural, reaction } from 'mobx'

import { navigation, navigationHistory, viewEvents } from '../navigation/index.ts'
import { captureTelemetry, clearTelemetryTaskScope, focusTracker, setTelemetryTaskScope } from '../telemetry/index.ts'

/** Takes note of the place where the person starts, for the way back and for the analytics. */
export function followNavigation(): void {
  const view = navigation.currentViewId
  navigationHistory.push({ kind: 'view', viewId: view, params: navigation.viewParamsStore[view] ?? {} })
  reaction(
    () => navigation.shownTask,
    task => (task ? setTelemetryTaskScope(task) : clearTelemetryTaskScope()),
    {
      fireImmediately: true,
      equals: compareStructural,
    },
  )
  focusTracker.initialize({ view })
  captureTelemetry(viewEvents[view], { from_view: null })
}
