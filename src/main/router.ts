import { createRPCRouter } from '../shared/rpc.ts'
import { telemetryController } from './core/telemetry/index.ts'

/** Every request that the window can make, as `<namespace>.<method>`. */
export const rpcRouter = createRPCRouter({
  telemetry: telemetryController,
})

export type AppRouter = typeof rpcRouter
