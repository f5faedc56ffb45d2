export { captureTelemetry } from './capture.ts'
export { focusTracker, type FocusState } from './focus-tracker.ts'
export { clearTelemetryTaskScope, setTelemetryConversationScope, setTelemetryTaskScope } from './scope.ts'
