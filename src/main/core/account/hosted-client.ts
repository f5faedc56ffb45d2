import type { PostgrestClient } from '@supabase/postgrest-js'
import type { RealtimeChannel, RealtimeClient } from '@supabase/realtime-js'

import { httpRequest, StatusError } from '../http/index.ts'
import { authServer } from './auth-server.ts'

// oxlint-disable-next-line typescript/no-explicit-any -- the types of the rows are those of the caller
type Tables = PostgrestClient<any, any, 'public'>

/** The tables of the account service, and its news of inserted rows, for whoever is signed in. */
export class HostedClient {
  readonly #tables: Tables
  readonly #realtime: RealtimeClient

  private constructor(tables: Tables, realtime: RealtimeClient) {
    this.#tables = tables
    this.#realtime = realtime
  }

  /** `accessToken` must return one that is good now, or throw when nobody is signed in. */
  static async create(accessToken: () => Promise<string>): Promise<HostedClient> {
    // Loaded only when needed, since the start does not wait for an account.
    const [postgrest, realtime] = await Promise.all([import('@supabase/postgrest-js'), import('@supabase/realtime-js')])
    const { baseUrl, anonKey } = authServer()
    const tables: Tables = new postgrest.PostgrestClient(`${baseUrl}/rest/v1`, {
      // Only the caller knows what may be sent twice.
      retry: false,
      fetch: async (address, init) => {
        const headers = new Headers(init?.headers)
        headers.set('apikey', anonKey)
        headers.set('Authorization', `Bearer ${await accessToken()}`)
        const response = await httpRequest(address as string | URL, { ...init, headers })
        // It comes from a gateway that has given the service up, and the client would take its page for the reason.
        if (response.status >= 502) throw new StatusError(response)
        return response
      },
    })
    const socket = new realtime.RealtimeClient(`${baseUrl.replace(/^http/, 'ws')}/realtime/v1`, {
      params: { apikey: anonKey },
      accessToken,
    })
    // Otherwise the first channel could be opened without a token.
    await socket.setAuth()
    return new HostedClient(tables, socket)
  }

  /** `client.from('profiles').select('role').eq('id', id)` resolves to `{ data, error }` and never rejects. */
  from(table: string) {
    return this.#tables.from(table)
  }

  /** The channel closes when the person signs out. */
  channel(name: string): RealtimeChannel {
    return this.#realtime.channel(name)
  }

  async removeChannel(channel: RealtimeChannel): Promise<void> {
    await this.#realtime.removeChannel(channel)
  }

  dispose(): void {
    void this.#realtime.removeAllChannels()
    void this.#realtime.disconnect()
  }
}
