import { vi } from 'vitest'

type Answer = (...args: any[]) => unknown

export type TestMainProcess = ReturnType<typeof connectMainProcess>

/**
 * A fake main process for tests of the window. `answers` maps channels such as "tasks.getTasks" to functions, and can
 * be changed at any time. Other channels return undefined.
 */
export function connectMainProcess(answers: Record<string, Answer> = {}) {
  const listeners = new Map<string, Set<(data: unknown) => unknown>>()
  const requests: [string, ...unknown[]][] = []
  vi.stubGlobal('tolvan', {
    invoke: async (channel: string, ...args: unknown[]) => {
      requests.push([channel, ...args])
      return answers[channel]?.(...args)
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
    asked: (channel: string) => requests.filter(([name]) => name === channel).map(([, ...args]) => args),

    tell(channel: string, data: unknown): void {
      for (const listen of listeners.get(channel) ?? []) listen(data)
    },

    /** Makes requests on a channel wait until the test calls `release`. */
    hold(channel: string): { release: () => void } {
      const answer = answers[channel]
      let release = () => {}
      const released = new Promise<void>(resolve => (release = resolve))
      answers[channel] = async (...args) => {
        await released
        return answer?.(...args)
      }
      return { release }
    },
  }
}
