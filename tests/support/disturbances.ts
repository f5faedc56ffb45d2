import type { ServiceAnswer, ServiceReply } from './http-service.ts'

/**
 * Replaces an answer. "as usual" sends the normal one. With `doneBefore`, the service does what was asked, but the caller
 * hears of it late, never, or gets its connection "cut". A promise for a disturbance makes the caller wait.
 */
export type Disturbance = ServiceReply | 'cut' | 'as usual' | { doneBefore: 'cut' | Promise<unknown> }

/** What the next requests meet, by names such as "POST /graphql". */
export class Disturbances {
  readonly #next = new Map<string, (Disturbance | Promise<Disturbance>)[]>()

  add(request: string, ...next: (Disturbance | Promise<Disturbance>)[]): void {
    this.#next.set(request, [...(this.#next.get(request) ?? []), ...next])
  }

  async answer(request: string, respond: () => ServiceAnswer): Promise<ServiceReply | 'cut'> {
    const disturbance = (await this.#next.get(request)?.shift()) ?? 'as usual'
    if (disturbance === 'as usual') return respond()
    if (disturbance === 'cut' || !('doneBefore' in disturbance)) return disturbance
    const answer = await respond()
    return (await disturbance.doneBefore) === 'cut' ? 'cut' : answer
  }
}
