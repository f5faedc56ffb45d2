/*
 * Holds the WebSocket connections of the programs and passes inserted rows on to them. A
 * connection joins a topic with a token, which `#answer` turns into an account and keeps in
 * `#channels` with the changes it wants. `sendInsert` later goes through these channels and sends
 * the row to those that want the table and belong to its owner.
 */
import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'

import { WebSocket, WebSocketServer } from 'ws'

/** A change that a client wants to hear of. Its answer must repeat it, with an id. */
interface Wanted {
  event: string
  schema: string
  table: string
}

interface Channel {
  socket: WebSocket
  accountId: string
  joinRef: unknown
  wanted: (Wanted & { id: number })[]
}

interface JoinPayload {
  access_token?: string
  config?: { postgres_changes?: Wanted[] }
}

/** Tells the connected programs which rows were inserted, in the protocol of the client library. */
export class Realtime {
  /**
   * Listens on no port itself, since `accept` hands over the upgraded requests. A message above
   * `maxPayload` ends its connection.
   */
  readonly #server = new WebSocketServer({ noServer: true, maxPayload: 100_000 })
  /**
   * The key is the connection's number, a space and the topic, so two programs can use the same
   * topic.
   */
  readonly #channels = new Map<string, Channel>()
  readonly #verify: (token: string) => string
  /**
   * Counts connections and wanted changes together, so no id is given twice.
   */
  #lastId = 0

  constructor(verify: (token: string) => string) {
    this.#verify = verify
  }

  accept(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    this.#server.handleUpgrade(request, socket, head, opened => {
      const id = ++this.#lastId
      opened.on('error', () => opened.terminate())
      opened.on('message', (data: Buffer) => {
        try {
          this.#answer(id, opened, data.toString())
        } catch {
          // Reached by text that is not valid JSON, for example. Without the catch, the exception
          // would leave the event handler and could end the process.
          opened.close(1008)
        }
      })
      opened.on('close', () => {
        for (const [key, { socket: its }] of this.#channels) if (its === opened) this.#channels.delete(key)
      })
    })
  }

  #answer(socketId: number, socket: WebSocket, text: string): void {
    const [joinRef, ref, topic, event, payload] = JSON.parse(text) as [unknown, unknown, string, string, JoinPayload]
    const reply = (status: 'ok' | 'error', response: object = {}) =>
      socket.send(JSON.stringify([joinRef, ref, topic, 'phx_reply', { status, response }]))
    const key = `${socketId} ${topic}`
    if (event === 'phx_join') {
      let accountId: string
      try {
        accountId = this.#verify(payload.access_token ?? '')
      } catch (error) {
        reply('error', { reason: (error as Error).message })
        return
      }
      // The client gets these ids in the answer to its join and finds its listeners by them when a
      // row arrives.
      const wanted = (payload.config?.postgres_changes ?? []).map(change => ({ ...change, id: ++this.#lastId }))
      // Joining the same topic again replaces the earlier entry.
      this.#channels.set(key, { socket, accountId, joinRef, wanted })
      reply('ok', { postgres_changes: wanted })
    } else if (event === 'phx_leave') {
      this.#channels.delete(key)
      reply('ok')
    } else if (event === 'heartbeat') {
      reply('ok')
    }
  }

  /** `isOwner` tells whose the row is. */
  sendInsert(table: string, record: object, isOwner: (accountId: string) => boolean): void {
    for (const [key, { socket, accountId, joinRef, wanted }] of this.#channels) {
      const ids = wanted
        .filter(each => each.table === table && ['INSERT', '*'].includes(each.event))
        .map(({ id }) => id)
      if (ids.length === 0 || !isOwner(accountId)) continue
      const data = {
        schema: 'public',
        table,
        type: 'INSERT',
        commit_timestamp: new Date().toISOString(),
        // The client converts the values of these columns, but all have the right type already.
        columns: [],
        record,
        errors: null,
      }
      // The number before the first space has none itself, so a topic may contain spaces: '3 a b'
      // gives 'a b'.
      const topic = key.slice(key.indexOf(' ') + 1)
      socket.send(JSON.stringify([joinRef, null, topic, 'postgres_changes', { ids, data }]))
    }
  }

  dispose(): void {
    // Closing the server does not end connections that are already open.
    for (const client of this.#server.clients) client.terminate()
    this.#server.close()
  }
}
