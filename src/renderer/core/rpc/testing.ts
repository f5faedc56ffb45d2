import { vi } from 'vitest'

import type { AppRouter } from '../../../main/router.ts'

/** A request such as "tasks.getTasks". */
type Channel = { [N in keyof AppRouter]: `${N}.${keyof AppRouter[N] & string}` }[keyof AppRouter]

type Handler<C extends Channel> = C extends `${infer N extends keyof AppRouter}.${infer M}`
  ? Extract<AppRouter[N][M & keyof AppRouter[N]], (...args: never[]) => unknown>
  : never

type Result<C extends Channel> = Awaited<ReturnType<Handler<C>>>

/** Functions that answer requests in the place of the real handlers, with the same types. */
export type Answers = { [C in Channel]?: (...args: Parameters<Handler<C>>) => Result<C> | Promise<Result<C>> }

export type TestMainProcess = ReturnType<typeof connectMainProcess>

/**
 * A fake main process for tests of the window. `answers` can be changed at any time. Channels without an answer return
 * undefined.
 */
export function connectMainProcess(answers: Answers = {}) {
  const listeners = new Map<string, Set<(data: unknown) => unknown>>()
  const requests: [string, ...unknown[]][] = []
  // Requests come with the types that the window's client has checked.
  const untyped = answers as Record<string, ((...args: unknown[]) => unknown) | undefined>
  vi.stubGlobal('tolvan', {
    invoke: async (channel: string, ...args: unknown[]) => {
      requests.push([channel, ...args])
      return untyped[channel]?.(...args)
    },
    eventSend: () => {},
    eventOn: (channel: string, listener: () => void) => {
      const all = listeners.get(channel) ?? new Set()
      listeners.set(channel, all.add(listener))
      return () => all.delete(listener)
    },
  })
  return {
    answers,

    /** The arguments of all requests on a channel. */
    asked: <C extends Channel>(channel: C) =>
      requests.filter(([name]) => name === channel).map(([, ...args]) => args as Parameters<Handler<C>>),

    tell(channel: string, data: unknown): void {
      for (const listen of listeners.get(channel) ?? []) listen(data)
    },

    /** Makes requests on a channel wait until the test calls `release`. */
    hold(channel: Channel): { release: () => void } {
      const answer = untyped[channel]
      let release = () => {}
      const released = new Promise<void>(resolve => (release = resolve))
      untyped[channel] = async (...args) => {
        await released
        return answer?.(...args)
      }
      return { release }
    },
  }
}
