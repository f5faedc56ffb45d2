import { eventChannel } from '#shared/event-emitter.ts'

import { shell } from '../../src/main/core/shell/index.ts'
import { rpcRouter } from '../../src/main/router.ts'

type Listener = (data: unknown) => unknown
type Handlers = Record<string, Record<string, (...args: unknown[]) => unknown> | undefined>

/** Data between the processes is sent as JSON. */
const cross = (value: unknown): unknown => (value === undefined ? undefined : JSON.parse(JSON.stringify(value)))

/**
 * Runs the window's stores in this process for a whole test file, connected to the main process's own requests and
 * events.
 */
export function connectWindow(): void {
  const listeners = new Map<string, Set<Listener>>()
  shell.bridge.send = (event, data, topic) => {
    for (const listen of listeners.get(eventChannel(event, topic)) ?? []) listen(cross(data))
  }
  const tolvan = {
    async invoke(channel: string, ...args: unknown[]) {
      const [namespace = '', method = ''] = channel.split('.')
      return cross(await (rpcRouter as unknown as Handlers)[namespace]![method]!(...args.map(cross)))
    },
    eventOn(channel: string, listener: Listener) {
      const all = listeners.get(channel) ?? new Set()
      listeners.set(channel, all.add(listener))
      return () => void all.delete(listener)
    },
    eventSend() {},
  }
  const document = { visibilityState: 'visible', addEventListener() {}, removeEventListener() {} }
  Object.assign(globalThis, { window: { tolvan }, document })
}
