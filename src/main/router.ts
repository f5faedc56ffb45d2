import { createRPCRouter } from '../shared/rpc.ts'

/** Every request that the window can make, as `<namespace>.<method>`. */
export const rpcRouter = createRPCRouter({})

export type AppRouter = typeof rpcRouter
