import { createHash, createHmac, randomBytes, randomUUID, timingSafeEqual } from 'node:crypto'
import type { DatabaseSync } from 'node:sqlite'

import { serviceValue, transaction } from './database.ts'
import { Refusal } from './refusal.ts'

/** A code has been on its way through the browser for a moment only. */
const CODE_MS = 60_000
const ACCESS_TOKEN_S = 3600

interface Account {
  id: string
  name: string
}

const sha256 = (text: string) => createHash('sha256').update(text).digest('base64url')

export function isSame(a: string, b: string): boolean {
  return timingSafeEqual(createHash('sha256').update(a).digest(), createHash('sha256').update(b).digest())
}

/** Who has an account, and who is signed in. */
export class Accounts {
  readonly #database: DatabaseSync
  readonly #signingKey: string
  readonly #codes = new Map<string, { name: string; challenge: string; expiresAt: number }>()

  constructor(database: DatabaseSync) {
    this.#database = database
    this.#signingKey = serviceValue(database, 'signing-key', () => randomBytes(32).toString('base64url'))
  }

  /** Returns a code for the account with this name. Everybody on this machine can ask for one, so nothing is stored. */
  makeCode(name: string, challenge: string): string {
    for (const [code, { expiresAt }] of this.#codes) if (expiresAt <= Date.now()) this.#codes.delete(code)
    const code = randomBytes(32).toString('base64url')
    this.#codes.set(code, { name, challenge, expiresAt: Date.now() + CODE_MS })
    return code
  }

  /**
   * Returns the account with this name, which is created if there is none. Names that look the same are the same, so
   * that nobody ends up in an empty account by a capital letter.
   */
  #named(name: string): string {
    const shown = name.normalize('NFC').trim().replace(/\s+/g, ' ')
    const key = shown.normalize('NFKC').toLowerCase()
    return transaction(this.#database, () => {
      const found = this.#database.prepare('SELECT id FROM accounts WHERE name_key = ?').get(key)
      if (found) return String(found.id)
      const id = randomUUID()
      this.#database.prepare('INSERT INTO accounts VALUES (?, ?, ?)').run(id, shown, key)
      // What the account answers during its first start is written to this row.
      const created = new Date().toISOString()
      this.#database.prepare('INSERT INTO profiles (id, created_at) VALUES (?, ?)').run(id, created)
      return id
    })
  }

  /** A code is good once, and only for the program that has made the verifier. */
  exchange(code: string, verifier: string) {
    const known = this.#codes.get(code)
    this.#codes.delete(code)
    if (!known || known.expiresAt <= Date.now() || !isSame(known.challenge, sha256(verifier))) {
      throw new Refusal(400, 'bad_code_verifier', 'This sign-in is no longer valid. Please sign in again.')
    }
    const accountId = this.#named(known.name)
    const refreshToken = randomBytes(32).toString('base64url')
    this.#database.prepare('INSERT INTO sessions VALUES (?, ?)').run(sha256(refreshToken), accountId)
    return this.#session(accountId, refreshToken)
  }

  /** The refresh token stays the same, so nobody is signed out who was killed before the answer was stored. */
  refresh(refreshToken: string) {
    const found = this.#database
      .prepare('SELECT account_id FROM sessions WHERE token_hash = ?')
      .get(sha256(refreshToken))
    if (!found) throw new Refusal(400, 'refresh_token_not_found', 'Invalid Refresh Token: Refresh Token Not Found')
    return this.#session(String(found.account_id), refreshToken)
  }

  /**
   * Signs somebody in without a code, for the program that has started the service. Returns null if the account is gone.
   * The refresh token is always the same one, so that the sessions don't become more with each start.
   */
  resume(accountId: string): { accessToken: string; refreshToken: string } | null {
    if (!this.#database.prepare('SELECT id FROM accounts WHERE id = ?').get(accountId)) return null
    const refreshToken = this.#signature(`refresh ${accountId}`)
    this.#database.prepare('INSERT OR IGNORE INTO sessions VALUES (?, ?)').run(sha256(refreshToken), accountId)
    return { accessToken: this.#session(accountId, refreshToken).access_token, refreshToken }
  }

  #session(accountId: string, refreshToken: string) {
    const expiresAt = Math.floor(Date.now() / 1000) + ACCESS_TOKEN_S
    return {
      access_token: this.#sign({ sub: accountId, exp: expiresAt, role: 'authenticated' }),
      token_type: 'bearer',
      expires_in: ACCESS_TOKEN_S,
      expires_at: expiresAt,
      refresh_token: refreshToken,
      user: this.user(accountId),
    }
  }

  user(accountId: string) {
    const account = this.#database.prepare('SELECT id, name FROM accounts WHERE id = ?').get(accountId)
    const { id, name } = account as unknown as Account
    return { id, aud: 'authenticated', email: '', user_metadata: { user_name: name } }
  }

  #sign(claims: object): string {
    const encode = (part: object) => Buffer.from(JSON.stringify(part)).toString('base64url')
    const text = `${encode({ alg: 'HS256', typ: 'JWT' })}.${encode(claims)}`
    return `${text}.${this.#signature(text)}`
  }

  #signature(text: string): string {
    return createHmac('sha256', this.#signingKey).update(text).digest('base64url')
  }

  /** Returns the id of the account that the token was given to. */
  verify(token: string): string {
    const end = token.lastIndexOf('.')
    const text = token.slice(0, end)
    if (end < 0 || !isSame(token.slice(end + 1), this.#signature(text)))
      throw new Refusal(401, 'bad_jwt', 'Invalid JWT')
    const claims = Buffer.from(text.split('.')[1] ?? '', 'base64url').toString()
    const { sub, exp } = JSON.parse(claims) as { sub: string; exp: number }
    if (exp * 1000 <= Date.now()) throw new Refusal(401, 'PGRST303', 'JWT expired')
    return sub
  }
}
