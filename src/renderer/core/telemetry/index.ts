export { captureTelemetry } from './capture.ts'
export { focusTracker } from './focus-tracker.ts'
export { clearTelemetryTaskScope, setTelemetryConversationScope, setTelemetryTaskScope } from './scope.ts'
