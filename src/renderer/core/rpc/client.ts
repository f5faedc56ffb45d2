import type { Bridge } from '#shared/bridge.ts'
import { createEventEmitter, eventChannel, type EventAdapter } from '#shared/event-emitter.ts'
import type { Router, RPCClient } from '#shared/rpc.ts'

import type { AppRouter } from '../../../main/router.ts'

declare global {
  interface Window {
    readonly tolvan: Bridge
  }
}

/** A proxy without `then`, since `await` would otherwise take it for a promise. */
const record = (member: (name: string) => unknown) =>
  new Proxy({}, { get: (_, key) => (typeof key === 'string' && key !== 'then' ? member(key) : undefined) })

/** Turns `client.tasks.createTask(x)` into a request on the channel `tasks.createTask`. */
export function createRPCClient<R extends Router>(invoke: Bridge['invoke']): RPCClient<R> {
  return record(namespace =>
    record(
      method =>
        (...args: unknown[]) =>
          invoke(`${namespace}.${method}`, ...args),
    ),
  ) as RPCClient<R>
}

export function createRendererAdapter(bridge: Pick<Bridge, 'eventSend' | 'eventOn'>): EventAdapter {
  return {
    emit: (eventName, data, topic) => bridge.eventSend(eventChannel(eventName, topic), data),
    on: (channel, callback) => bridge.eventOn(channel, callback),
  }
}

export const rpc = createRPCClient<AppRouter>((...request) => window.tolvan.invoke(...request))

/**
 * `window.tolvan` is read at each call, because tests set it after this module has loaded. Errors of listeners become
 * uncaught errors of the page, which are reported with all others.
 */
export const events = createEventEmitter(
  createRendererAdapter({
    eventSend: (...message) => window.tolvan.eventSend(...message),
    eventOn: (...subscription) => window.tolvan.eventOn(...subscription),
  }),
  error => reportError(error),
)
