declare const dataType: unique symbol

/** Names a typed event. Both processes use the same descriptors from `events.ts`. */
export interface EventDescriptor<T> {
  readonly name: string
  readonly [dataType]?: T
}

/** The data of an event: `EventData<typeof ptyExitChannel>`. */
export type EventData<E> = E extends EventDescriptor<infer T> ? T : never

export function defineEvent<T = void>(name: string): EventDescriptor<T> {
  return { name }
}

type Callback<T> = (data: T) => unknown

export interface EventAdapter {
  emit(eventName: string, data: unknown, topic?: string): void
  /**
   * Subscribes to a channel, given as its complete name. The callback's result settles when all listeners have handled
   * the data.
   */
  on(channel: string, callback: Callback<unknown>): () => void
}

export interface EventEmitter {
  emit(event: EventDescriptor<void>): void
  emit<T>(event: EventDescriptor<T>, data: T, topic?: string): void
  on<T>(event: EventDescriptor<T>, callback: Callback<T>, topic?: string): () => void
  once<T>(event: EventDescriptor<T>, callback: Callback<T>, topic?: string): () => void
}

export function eventChannel(eventName: string, topic?: string): string {
  return topic ? `${eventName}.${topic}` : eventName
}

/**
 * The event bus of one process. It only connects to the other process: an emitted event never reaches listeners on the
 * same side. An error in a listener affects neither the sender nor the other listeners, but is reported to `onError`.
 */
export function createEventEmitter(
  adapter: EventAdapter,
  onError: (error: unknown, channel: string) => void,
): EventEmitter {
  const channels = new Map<string, { entries: Set<Callback<unknown>>; detach: () => void }>()

  const attach = (channel: string) => {
    const entries = new Set<Callback<unknown>>()
    const dispatch = (data: unknown) => {
      const pending: Promise<unknown>[] = []
      for (const entry of entries) {
        try {
          const result = entry(data)
          if (result instanceof Promise) pending.push(result.catch((error: unknown) => onError(error, channel)))
        } catch (error) {
          onError(error, channel)
        }
      }
      return pending.length > 0 ? Promise.all(pending) : undefined
    }
    const attached = { entries, detach: () => {} }
    channels.set(channel, attached)
    attached.detach = adapter.on(channel, dispatch)
    return attached
  }

  const listen = (channel: string, makeEntry: (remove: () => void) => Callback<unknown>) => {
    const { entries } = channels.get(channel) ?? attach(channel)
    const remove = () => {
      if (!entries.delete(entry) || entries.size > 0) return
      channels.get(channel)?.detach()
      channels.delete(channel)
    }
    const entry = makeEntry(remove)
    entries.add(entry)
    return remove
  }

  return {
    emit: (event: EventDescriptor<unknown>, data?: unknown, topic?: string) => adapter.emit(event.name, data, topic),
    on: (event, callback, topic) =>
      listen(eventChannel(event.name, topic), () => data => callback(data as Parameters<typeof callback>[0])),
    once: (event, callback, topic) =>
      listen(eventChannel(event.name, topic), remove => data => {
        // If the callback throws, it stays registered.
        const result = callback(data as Parameters<typeof callback>[0])
        remove()
        return result
      }),
  }
}
