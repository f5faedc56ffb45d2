import type { IncomingMessage, ServerResponse } from 'node:http'
import type { DatabaseSync } from 'node:sqlite'
import type { Duplex } from 'node:stream'

import { PRODUCT_NAME } from '#shared/product.ts'

import { type Accounts, isSame } from './accounts.ts'
import { readBody, readJson } from './body.ts'
import { transaction } from './database.ts'
import { Realtime } from './realtime.ts'
import { Refusal } from './refusal.ts'
import { type Row, Rows } from './rows.ts'
import { answerSignInPage } from './sign-in-page.ts'

const readAddress = ({ url }: IncomingMessage) => URL.parse(url ?? '', 'http://localhost')

interface AccountRequestsOptions {
  key: string
  warn: (message: string, details?: unknown) => void
  keepConnection?: (socket: Duplex) => void
}

/** Answers the service's requests. Every program on this machine can send them, also those of other people. */
export class AccountRequests {
  readonly #database: DatabaseSync
  readonly #options: AccountRequestsOptions
  readonly #accounts: Accounts
  readonly #realtime: Realtime

  constructor(database: DatabaseSync, accounts: Accounts, options: AccountRequestsOptions) {
    this.#database = database
    this.#options = options
    this.#accounts = accounts
    this.#realtime = new Realtime(token => this.#accounts.verify(token))
  }

  async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // A busy program can send its next request just when an idle connection is closed, and would not know whether it
    // was carried out. A new connection to the same machine costs next to nothing.
    response.setHeader('Connection', 'close')
    try {
      await this.#route(request, response)
    } catch (error) {
      if (!(error instanceof Refusal)) this.#options.warn('The account service failed to answer:', error)
      const { status, code, message } = error instanceof Refusal ? error : new Refusal(500, 'failed', String(error))
      if (response.headersSent) response.destroy()
      else send(response, status, { code, message, error_description: message })
    }
  }

  connect(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    // The client may have disconnected already.
    socket.on('error', () => socket.destroy())
    const address = readAddress(request)
    if (address?.pathname === '/realtime/v1/websocket' && this.#admits(address.searchParams.get('apikey'), socket)) {
      this.#realtime.accept(request, socket, head)
    } else socket.end('HTTP/1.1 401 Unauthorized\r\n\r\n')
  }

  dispose(): void {
    this.#realtime.dispose()
  }

  #admits(key: string | string[] | null | undefined, socket: Duplex): boolean {
    if (!isSame(String(key ?? ''), this.#options.key)) return false
    this.#options.keepConnection?.(socket)
    return true
  }

  async #route(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const address = readAddress(request)
    if (!address) throw new Refusal(400, 'bad_address', 'This is no address')
    const { pathname, searchParams: query } = address
    const route = `${request.method} ${pathname}`
    const last = pathname.slice(pathname.lastIndexOf('/') + 1)

    // These three are for everybody, all others need the key.
    if (route === 'GET /auth/v1/') return send(response, 200, { name: PRODUCT_NAME })
    if (pathname === '/auth/v1/authorize') return answerSignInPage(request, response, query, this.#accounts)
    if (route === `POST /functions/v1/webhook/${last}`) return this.#receiveWebhook(last, request, response)
    if (!this.#admits(request.headers.apikey, request.socket)) throw new Refusal(401, 'no_api_key', 'Invalid API key')

    if (route === 'POST /auth/v1/token') {
      const { auth_code, code_verifier, refresh_token } = (await readJson(request)) as Record<string, unknown>
      const isExchange = query.get('grant_type') === 'pkce'
      return send(
        response,
        200,
        isExchange
          ? this.#accounts.exchange(String(auth_code), String(code_verifier))
          : this.#accounts.refresh(String(refresh_token)),
      )
    }
    const accountId = this.#accounts.verify(request.headers.authorization?.replace(/^Bearer /i, '') ?? '')
    if (route === 'GET /auth/v1/user') return send(response, 200, this.#accounts.user(accountId))
    if (pathname !== `/rest/v1/${last}`) throw new Refusal(404, 'not_found', 'There is nothing at this address')
    return this.#answerQuery(new Rows(this.#database, accountId, last), query, request, response)
  }

  async #answerQuery(
    rows: Rows,
    query: URLSearchParams,
    request: IncomingMessage,
    response: ServerResponse,
  ): Promise<void> {
    const { method = '', headers } = request
    const body = ['POST', 'PATCH'].includes(method) ? await readJson(request) : undefined
    const wantsOne = headers.accept?.includes('vnd.pgrst.object')
    const pick = (found: Row[]) => {
      const picked = rows.pick(found, query.get('select') ?? '*')
      if (!wantsOne) return picked
      if (picked.length === 1) return picked[0]
      throw new Refusal(406, 'PGRST116', 'JSON object requested, multiple (or no) rows returned')
    }
    if (method === 'GET') {
      send(response, 200, pick(rows.select(query)))
      return
    }

    // If the answer is refused, nothing is changed.
    const { changed, answer } = transaction(this.#database, () => {
      const result = change(rows, method, query, body)
      return { changed: result, answer: pick(result) }
    })
    if (method === 'POST') this.#announce(rows.table, changed)
    const status = method === 'POST' ? 201 : 200
    if (headers.prefer?.includes('return=representation')) send(response, status, answer)
    else response.writeHead(method === 'POST' ? 201 : 204).end()
  }

  #announce(table: string, inserted: Row[]): void {
    for (const row of inserted) {
      const isOwner = (accountId: string) => new Rows(this.#database, accountId, table).owns(row)
      this.#realtime.sendInsert(table, row, isOwner)
    }
  }

  /** Whoever knows the address of a webhook may post to it. */
  async #receiveWebhook(token: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
    const webhook = this.#database.prepare('SELECT id, user_id FROM webhooks WHERE webhook_token = ?').get(token)
    if (!webhook) throw new Refusal(404, 'not_found', 'There is no such webhook')
    const event = {
      webhook_id: webhook.id,
      payload_body: parse(await readBody(request)),
      payload_headers: request.headers,
    }
    const events = new Rows(this.#database, String(webhook.user_id), 'webhook_events')
    this.#announce(
      events.table,
      transaction(this.#database, () => events.insert([event])),
    )
    send(response, 200, { success: true })
  }
}

function change(rows: Rows, method: string, query: URLSearchParams, body: unknown): Row[] {
  if (method === 'POST') return rows.insert([body as Row | Row[]].flat())
  if (method === 'PATCH') return rows.update(body as Row, query)
  if (method === 'DELETE') return rows.delete(query)
  throw new Refusal(405, 'PGRST117', `Unsupported HTTP method: ${method}`)
}

/** What was posted to a webhook is mostly JSON, but may be any text. */
function parse(text: string): unknown {
  if (text === '') return null
  try {
    return JSON.parse(text)
  } catch {
    return text
  }
}

function send(response: ServerResponse, status: number, body: unknown): void {
  response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(body))
}
