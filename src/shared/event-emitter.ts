declare const dataType: unique symbol

/** Names a typed event. Both processes use the same descriptors, see `events.ts`. */
export interface EventDescriptor<T> {
  readonly name: string
  readonly [dataType]?: T
}

/** What an event carries: `EventData<typeof ptyExitChannel>`. */
export type EventData<E> = E extends EventDescriptor<infer T> ? T : never

export function defineEvent<T = void>(name: string): EventDescriptor<T> {
  return { name }
}

type Callback<T> = (data: T) => unknown

export interface EventAdapter {
  emit(eventName: string, data: unknown, topic?: string): void
  /** Starts listening on a finished channel text. The callback's result settles when all listeners have taken the data. */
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
 * The event bus of one process. It speaks to the other process only: an emitted event never reaches
 * listeners of the same side.
 */
export function createEventEmitter(adapter: EventAdapter): EventEmitter {
  const channels = new Map<string, { entries: Set<Callback<unknown>>; detach: () => void }>()

  const attach = (channel: string) => {
    const entries = new Set<Callback<unknown>>()
    const dispatch = (data: unknown) => {
      const pending: Promise<unknown>[] = []
      for (const entry of entries) {
        try {
          const result = entry(data)
          if (result instanceof Promise) pending.push(result)
        } catch {
          // One listener's fault is neither the sender's nor the next listener's.
        }
      }
      return pending.length > 0 ? Promise.allSettled(pending) : undefined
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
        // A callback that throws keeps its registration.
        const result = callback(data as Parameters<typeof callback>[0])
        remove()
        return result
      }),
  }
}
