import { createEventEmitter, type EventAdapter } from '#shared/event-emitter.ts'

import type { ShellBridge } from '../../../shell/index.ts'
import { shell } from '../shell/index.ts'

export function createMainAdapter(bridge: Pick<ShellBridge, 'on' | 'send'>): EventAdapter {
  return {
    emit: (eventName, data, topic) => bridge.send(eventName, data, topic),
    on: (channel, callback) => bridge.on(channel, callback),
  }
}

/** Speaks to the window and hears it. Services of the main process tell each other things through `HookCore`. */
export const events = createEventEmitter(createMainAdapter(shell.bridge))

/** Characters sent on a topic that wait in this process, because the page is behind with them. */
export const outputBacklog = (topic: string): number => shell.bridge.backlog(topic)

/** Calls once when nothing of the topic waits here any more: at once, if nothing does. */
export const whenOutputDrained = (topic: string, callback: () => void): void =>
  shell.bridge.whenDrained(topic, callback)

/** Calls whenever the page has gone, also when a reload puts another one in its place. */
export const onPageGone = (callback: () => void): void => shell.bridge.onPageGone(callback)
