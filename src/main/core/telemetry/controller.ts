import { createRPCController } from '#shared/rpc.ts'

import type { EventProperties } from './properties.ts'
import { telemetryService } from './telemetry-service.ts'

export const telemetryController = createRPCController({
  capture: ({ event, properties }: { event: string; properties?: EventProperties }) =>
    telemetryService.capture(event, properties),
  getStatus: () => ({ status: telemetryService.getTelemetryStatus() }),
  setEnabled: (enabled: boolean) => telemetryService.setTelemetryEnabledViaUser(enabled),
  getFeatureFlags: () => telemetryService.getFeatureFlags(),
})
