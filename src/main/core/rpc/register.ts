import type { Router } from '#shared/rpc.ts'

import type { ShellBridge } from '../../../shell/index.ts'

/** Registers every handler for the requests on its channel, `<namespace>.<method>`. */
export function registerRPCRouter(router: Router, bridge: Pick<ShellBridge, 'handle'>): void {
  for (const [namespace, controller] of Object.entries(router)) {
    for (const [method, handler] of Object.entries(controller)) bridge.handle(`${namespace}.${method}`, handler)
  }
}
