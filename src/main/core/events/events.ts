import { createEventEmitter, type EventAdapter } from '#shared/event-emitter.ts'

import type { ShellBridge } from '../../../shell/index.ts'
import { log } from '../log/index.ts'
import { shell } from '../shell/index.ts'

export function createMainAdapter(bridge: Pick<ShellBridge, 'on' | 'send'>): EventAdapter {
  return {
    emit: (eventName, data, topic) => bridge.send(eventName, data, topic),
    on: (channel, callback) => bridge.on(channel, callback),
  }
}

/** Sends events to the window and receives its events. Services of the main process use `HookBus` among themselves. */
export const events = createEventEmitter(createMainAdapter(shell.bridge), (error, channel) =>
  log.error(`Failed to handle the event ${channel}:`, error),
)

/** How many characters of a topic still wait in this process because the page is behind. */
export const outputBacklog = (topic: string): number => shell.bridge.backlog(topic)

/** Calls back once, as soon as nothing of the topic waits here any more. That may be at once. */
export const whenOutputDrained = (topic: string, callback: () => void): void =>
  shell.bridge.whenDrained(topic, callback)

/** Calls back each time the page has gone, also when a reload replaces it. */
export const onPageGone = (callback: () => void): void => shell.bridge.onPageGone(callback)
