import { describe, expect, test, vi } from 'vitest'

import { createEventEmitter, defineEvent, type EventAdapter } from './event-emitter.ts'

/** An adapter whose other side is played by the test. */
function wire() {
  const attached = new Map<string, (data: unknown) => unknown>()
  const sent: unknown[][] = []
  const reported: unknown[][] = []
  const adapter: EventAdapter = {
    emit: (...args) => void sent.push(args),
    on: (channel, callback) => {
      expect(attached.has(channel)).toBe(false)
      attached.set(channel, callback)
      return () => attached.delete(channel)
    },
  }
  return {
    events: createEventEmitter(adapter, (...report) => void reported.push(report)),
    attached,
    sent,
    reported,
    arrive: (c: string, data?: unknown) => attached.get(c)?.(data),
  }
}

const output = defineEvent<string>('pty:data')

describe('event bus', () => {
  test('a channel is attached once, and only while somebody listens', () => {
    const { events, attached, arrive } = wire()
    const heard = vi.fn()
    const first = events.on(output, heard, 's1')
    const second = events.on(output, heard, 's1')
    events.on(output, heard, '')
    expect([...attached.keys()]).toEqual(['pty:data.s1', 'pty:data'])

    arrive('pty:data.s1', 'a')
    expect(heard.mock.calls).toEqual([['a'], ['a']])
    first()
    first()
    arrive('pty:data.s1', 'b')
    expect(heard).toHaveBeenCalledTimes(3)
    second()
    expect([...attached.keys()]).toEqual(['pty:data'])

    const again = vi.fn()
    events.on(output, again, 's1')
    first()
    arrive('pty:data.s1', 'c')
    expect(again).toHaveBeenCalledWith('c')
  })

  test('a listener that throws is reported, does not stop the others, and stays registered with once', () => {
    const { events, arrive, reported } = wire()
    let fail = true
    const fault = new Error('no')
    const once = vi.fn(() => {
      if (fail) throw fault
    })
    const heard = vi.fn()
    events.once(output, once)
    events.on(output, heard)
    arrive('pty:data', 1)
    fail = false
    arrive('pty:data', 2)
    arrive('pty:data', 3)
    expect(once).toHaveBeenCalledTimes(2)
    expect(heard).toHaveBeenCalledTimes(3)
    expect(reported).toEqual([[fault, 'pty:data']])
  })

  test('a rejected promise of a listener is reported, and the others are still awaited', async () => {
    const { events, arrive, reported } = wire()
    const { promise, resolve } = Promise.withResolvers<void>()
    const order: string[] = []
    events.on(output, () => Promise.reject(new Error('later')), 's1')
    events.on(output, () => promise.then(() => order.push('handled')), 's1')
    const settled = Promise.resolve(arrive('pty:data.s1')).then(() => order.push('settled'))
    await vi.waitFor(() => expect(reported).toEqual([[new Error('later'), 'pty:data.s1']]))
    resolve()
    await settled
    expect(order).toEqual(['handled', 'settled'])
  })

  test('listeners can be added and removed while an event is dispatched', () => {
    const { events, arrive } = wire()
    const late = vi.fn()
    const removed = vi.fn()
    const off = { removed: () => {} }
    events.on(output, () => {
      off.removed()
      events.once(output, late)
    })
    off.removed = events.on(output, removed)
    arrive('pty:data')
    expect(removed).not.toHaveBeenCalled()
    expect(late).toHaveBeenCalledTimes(1)
  })

  test('emitted events reach the other process only', () => {
    const { events, sent } = wire()
    const heard = vi.fn()
    events.on(output, heard, 's1')
    events.emit(output, 'x', 's1')
    expect(heard).not.toHaveBeenCalled()
    expect(sent).toEqual([['pty:data', 'x', 's1']])
  })
})
