import { compareStructural, reaction } from 'mobx'

import { navigation, navigationHistory, viewEvents } from '../../core/navigation/index.ts'
import {
  captureTelemetry,
  clearTelemetryTaskScope,
  focusTracker,
  setTelemetryTaskScope,
} from '../../core/telemetry/index.ts'

/** Records where the person starts, and each task that is shown, for the history and the analytics. */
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
