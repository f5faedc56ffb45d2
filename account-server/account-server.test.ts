/*
 * Runs the account service against a real SQLite file in a temporary folder and talks to it over
 * HTTP and WebSocket, largely through the client libraries. Every test gets a fresh `folder` and
 * `server`, which the helpers read at the moment of the call, so a test may replace `server`
 * halfway. Signing in takes two steps: a posted form yields a code, and the code with its verifier
 * yields a session. Its access token then goes along with the service's key on requests for
 * tables.
 */
import { createHash, randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import { createServer, type IncomingMessage, request } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'

import { AuthClient } from '@supabase/auth-js'
import { PostgrestClient } from '@supabase/postgrest-js'
import { REALTIME_SUBSCRIBE_STATES, RealtimeClient } from '@supabase/realtime-js'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'

import { openDatabase } from './database.ts'
import { type AccountServer, startAccountServer } from './index.ts'
import { Rows } from './rows.ts'

let folder: string
let server: AccountServer
const warn = vi.fn()
const keepConnection = vi.fn()
/**
 * Reads `folder` when it is called, so a second call within a test opens the same file again,
 * which is how a restart is played through.
 */
const start = () => startAccountServer({ file: join(folder, 'account.db'), createServer, warn, keepConnection })

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'tolvan-account-'))
  // The mock outlives a single test, and the restart test counts its calls exactly.
  warn.mockClear()
  server = await start()
})
afterEach(() => {
  // Two tests move the clock, and without this the next one would begin with their date.
  vi.useRealTimers()
  // Closes the database before its folder is removed, since Windows doesn't delete files that are
  // open.
  server.dispose()
  rmSync(folder, { recursive: true })
})

interface Session {
  access_token: string
  refresh_token: string
  user: { id: string }
}

/** What the person's browser does: returns the code with which the page sends it back. */
async function askForCode(name: string, verifier: string, callback = `${server.url}/callback`) {
  // The service computes the same hash from the verifier during the exchange, so only whoever
  // knows the verifier can use the code.
  const challenge = createHash('sha256').update(verifier).digest('base64url')
  const query = new URLSearchParams({
    redirect_to: callback,
    code_challenge: challenge,
    code_challenge_method: 'S256',
  })
  // With `manual`, fetch doesn't follow the redirect to the callback, and the code can be read
  // from the `Location` header.
  const answer = await fetch(`${server.url}/auth/v1/authorize?${query}`, {
    method: 'POST',
    body: new URLSearchParams({ name }),
    redirect: 'manual',
  })
  // A refused request has no such header. `URL.parse` then returns null instead of throwing, and
  // `code` is undefined.
  return { status: answer.status, code: URL.parse(answer.headers.get('location') ?? '')?.searchParams.get('code') }
}

/**
 * The key is sent unless a test passes other headers. `code` may be null or undefined here,
 * because a refusal is a result that the tests look at too.
 */
function exchange(code: unknown, verifier: string, headers: Record<string, string> = { apikey: server.key }) {
  const body = JSON.stringify({ auth_code: code, code_verifier: verifier })
  return fetch(`${server.url}/auth/v1/token?grant_type=pkce`, { method: 'POST', headers, body })
}

/**
 * Makes a new verifier for each call, so signing in twice with one name gives two sessions of the
 * same account.
 */
async function signIn(name: string): Promise<Session> {
  const verifier = randomBytes(32).toString('base64url')
  const { code } = await askForCode(name, verifier)
  return (await (await exchange(code, verifier)).json()) as Session
}

/**
 * The key admits the program, and the token tells for which account it acts.
 */
const headersOf = ({ access_token }: Session) => ({ apikey: server.key, Authorization: `Bearer ${access_token}` })
// oxlint-disable-next-line typescript/no-explicit-any -- without a schema, rows can be anything
const tablesOf = (session: Session): PostgrestClient<any, any, 'public'> =>
  new PostgrestClient(`${server.url}/rest/v1`, { headers: headersOf(session), retry: false })

test('a name is an account, whose session the client library renews', async () => {
  // The elements are evaluated in order, so the first sign-in creates the account and its spelling
  // stays: ' Mira  K' is shown as 'Mira K' and found again by the key 'mira k'.
  const [mira, again, other] = [await signIn(' Mira  K'), await signIn('mira k'), await signIn('Ada')]
  expect(again.user).toEqual(mira.user)
  expect(mira.user).toMatchObject({ email: '', user_metadata: { user_name: 'Mira K' } })
  expect(other.user.id).not.toBe(mira.user.id)
  // Asks without a filter and still gets one row, because accounts see only their own. The row was
  // written together with the account.
  const { data: profiles } = await tablesOf(mira).from('profiles').select('id,onboarding_completed_at')
  expect(profiles).toEqual([{ id: mira.user.id, onboarding_completed_at: null }])

  // Without automatic renewal, the explicit call below is what renews the session.
  const options = { url: `${server.url}/auth/v1`, headers: { apikey: server.key }, autoRefreshToken: false }
  const client = new AuthClient({ ...options, persistSession: false })
  expect((await client.setSession(mira)).error).toBeNull()
  // Only `Date` is faked, since the network code still needs real timers. The service runs in this
  // process and sees the new time as well: 3,700 seconds are past the 3,600 that an access token
  // lasts.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 3_700_000 })
  const { error, status } = await tablesOf(mira).from('profiles').select()
  expect([status, error?.message]).toEqual([401, 'JWT expired'])
  // Works although the access token has expired, because the stored refresh token has no end date.
  const { data: renewed } = await client.refreshSession()
  // The token is a signature over account, role and expiry, so it differs only because the clock
  // has moved on.
  expect(renewed.session?.access_token).not.toBe(mira.access_token)
  expect((await client.getUser()).data.user?.id).toBe(mira.user.id)
})

test('the sign-in page begins with the name that the program gives it', async () => {
  const query = new URLSearchParams({
    redirect_to: `${server.url}/callback`,
    code_challenge: createHash('sha256').update('verifier').digest('base64url'),
    code_challenge_method: 'S256',
  })
  // A GET shows the form, whereas the POST in `askForCode` sends it off.
  const page = async () => (await fetch(`${server.url}/auth/v1/authorize?${query}`)).text()
  expect(await page()).toContain(' value="" ')
  // The quotation mark would end the attribute and the bracket would begin a tag, so the page has
  // to write them as numbers, such as `&#34;` for the first.
  query.set('name', 'Ada "<b>" & Co')
  expect(await page()).toContain(' value="Ada &#34;&#60;b&#62;&#34; &#38; Co" ')
})

test('a code is good once, for a minute, only with its verifier, and only on this machine', async () => {
  const fresh = async (name = 'Mira') => (await askForCode(name, 'verifier')).code
  const used = await fresh()
  expect((await exchange(used, 'verifier')).status).toBe(200)
  // The exchange removes a code before it checks anything, so a second attempt finds nothing. A
  // wrong verifier uses up the code in the same way.
  expect((await exchange(used, 'verifier')).status).toBe(400)
  expect((await exchange(await fresh(), 'another')).status).toBe(400)
  expect((await exchange(await fresh(), 'verifier', {})).status).toBe(401)
  // This code must be made before the clock moves: 61 seconds later it is past its 60.
  const late = await fresh()
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 61_000 })
  expect((await exchange(late, 'verifier')).status).toBe(400)

  // In the second address, everything before the `@` is a user name and password and the host is
  // example.com, so comparing only the beginning would not do. The third has the right host and
  // port but another path.
  for (const callback of [
    'http://example.com/callback',
    'http://127.0.0.1:9@example.com/callback',
    `${server.url}/x`,
  ]) {
    expect((await askForCode('Mira', 'verifier', callback)).status).toBe(400)
  }
  // The program has stopped waiting.
  expect((await askForCode('Mira', 'verifier', 'http://127.0.0.1:1/callback')).status).toBe(410)
  // A name of nothing but spaces gets a page with status 200 and no redirect, so no code is given
  // out.
  expect((await askForCode('  ', 'verifier')).status).toBe(200)
  // Everybody can send one, and a long form could take minutes to parse.
  expect((await askForCode('&'.repeat(5000), 'verifier')).status).toBe(413)
})

test('rows are filtered, ordered and changed as the client library asks', async () => {
  const tables = tablesOf(await signIn('Mira'))
  const add = (name: string, more = {}) =>
    tables
      .from('automations')
      .insert({ name, enabled: true, ...more })
      .select()
      .single()
  // The quote and the comment marks must come back unchanged, which shows that values don't become
  // part of the SQL text.
  const { data: daily } = await add('daily', { next_run_at: '2030-01-01T07:00:00.000Z', task_id: "it's; --" })
  // Each of these three misses one condition of the query below: the first is due too late, the
  // second is not enabled, the third has a host. The last two are earlier than 'daily', so the
  // time alone would not leave them out.
  await add('late', { next_run_at: '2031-01-01T07:00:00.000Z' })
  await add('off', { next_run_at: '2029-01-01T07:00:00.000Z', enabled: false })
  await add('bound', { next_run_at: '2029-01-01T07:00:00.000Z', host_id: 'box' })
  // SQLite stores the boolean as a number, yet it must come back as `true`. Columns that were not
  // given are null, while `updated_at` is filled in by the service.
  expect(daily).toMatchObject({ task_id: "it's; --", enabled: true, schedule: null, updated_at: expect.any(String) })

  const due = tables.from('automations').select('name').eq('enabled', true).is('host_id', null)
  // ISO times of the same form sort as text in the order of time, so the comparison works on plain
  // strings.
  expect((await due.lte('next_run_at', '2030-06-01T00:00:00.000Z')).data).toEqual([{ name: 'daily' }])
  // In descending order the years are 2031, 2030 and twice 2029, of which the limit keeps the
  // first two.
  const sorted = await tables.from('automations').select('name').order('next_run_at', { ascending: false }).limit(2)
  expect(sorted.data).toEqual([{ name: 'late' }, { name: 'daily' }])

  // Only one of several programs can move the time on.
  const claim = () =>
    tables
      .from('automations')
      .update({ next_run_at: null })
      .eq('id', daily.id)
      .eq('next_run_at', daily.next_run_at)
      .select()
  // The first claim sets the time to null, so the filter on the old time no longer matches for the
  // second, which changes no row.
  expect([(await claim()).data?.length, (await claim()).data?.length]).toEqual([1, 0])
  const run = { automation_id: daily.id, scheduled_for: daily.next_run_at }
  expect((await tables.from('automation_runs').insert(run)).error).toBeNull()
  // PostgreSQL's code for a violated unique constraint: an automation can have only one run for
  // the same time.
  expect((await tables.from('automation_runs').insert(run)).error?.code).toBe('23505')

  // `single` asks for exactly one row, so an update that matches none is an error here instead of
  // an empty list.
  const unknown = await tables.from('automations').update({ name: 'x' }).eq('id', 'none').select().single()
  expect(unknown.error?.code).toBe('PGRST116')
  expect((await tables.from('automations').select('name"; --')).error?.message).toContain('does not exist')
  // The table exists in the file but is not one that clients can reach.
  expect((await tables.from('accounts').select()).status).toBe(404)
  expect((await tables.from('automations').delete().eq('id', daily.id)).error).toBeNull()
  // The run has gone together with its automation, through the foreign key's `ON DELETE CASCADE`.
  expect((await tables.from('automation_runs').select()).data).toEqual([])
})

test('the latest of many runs are found without sorting all of them', () => {
  // A second connection to the file that the running server has open too.
  const database = openDatabase(join(folder, 'account.db'))
  onTestFinished(() => database.close())
  // Records the SQL that `select` builds, so that the plan below is that of the real query and not
  // of a copy.
  const prepare = vi.spyOn(database, 'prepare')
  new Rows(database, 'mira', 'automation_runs').select(new URLSearchParams('order=scheduled_for.desc&limit=50'))
  const plan = database.prepare(`EXPLAIN QUERY PLAN ${prepare.mock.lastCall![0]}`).all('mira')
  // SQLite reports a temporary tree "FOR ORDER BY" when it has to sort. With an index in the
  // wanted order it can stop after 50 rows.
  expect(plan.map(({ detail }) => detail).join()).not.toContain('ORDER BY')
})

test('an account can neither read nor change what belongs to another one', async () => {
  const [mira, eve] = [await signIn('Mira'), await signIn('Eve')]
  const { data: automation } = await tablesOf(mira).from('automations').insert({ name: 'a' }).select().single()
  const { data: own } = await tablesOf(eve).from('automations').insert({ name: 'own' }).select().single()
  await tablesOf(mira).from('automation_runs').insert({ automation_id: automation.id, status: 'running' })

  const tables = tablesOf(eve)
  for (const table of ['profiles', 'automations', 'automation_runs']) {
    // The column that leads to the owner differs: a profile is the account itself, an automation
    // names its account, and a run names its automation.
    const owner = table === 'automation_runs' ? 'automation_id' : table === 'profiles' ? 'id' : 'user_id'
    const theirs = table === 'automation_runs' ? automation.id : mira.user.id
    expect((await tables.from(table).select().eq(owner, theirs)).data).toEqual([])
    // `select` returns the changed rows, so an empty list means that nothing was changed, not just
    // that nothing was shown.
    expect((await tables.from(table).update({ created_at: 'x' }).eq(owner, theirs).select()).data).toEqual([])
    expect((await tables.from(table).delete().eq(owner, theirs).select()).data).toEqual([])
  }
  // Three ways to put a row into somebody else's account: insert it there, move an own one there,
  // or attach a run to a foreign automation. All must end in 42501, PostgreSQL's code for a
  // missing privilege.
  const given = await tables.from('automations').insert({ name: 'b', user_id: mira.user.id })
  const moved = await tables.from('automations').update({ user_id: mira.user.id }).eq('id', own.id)
  const added = await tables.from('automation_runs').insert({ automation_id: automation.id })
  expect([given, moved, added].map(({ error }) => error?.code)).toEqual(['42501', '42501', '42501'])
  // Mira's rows are as before, so the refused writes left nothing behind.
  expect((await tablesOf(mira).from('automations').select('name')).data).toEqual([{ name: 'a' }])
  expect((await tablesOf(mira).from('automation_runs').select('status')).data).toEqual([{ status: 'running' }])
})

test('what is posted to a webhook reaches the programs of its account', async () => {
  const heard: unknown[] = []
  const listen = async (session: Session, who: string) => {
    const client = new RealtimeClient(`${server.url.replace('http', 'ws')}/realtime/v1`, {
      params: { apikey: server.key },
      accessToken: () => Promise.resolve(session.access_token),
    })
    onTestFinished(() => void client.disconnect())
    // The client must have the token before it joins, because the service takes it from the join
    // message.
    await client.setAuth()
    const wanted = { event: 'INSERT', schema: 'public', table: 'webhook_events' } as const
    const channel = client.channel(who).on('postgres_changes', wanted, ({ new: row }) => heard.push([who, row]))
    const { SUBSCRIBED } = REALTIME_SUBSCRIBE_STATES
    // Rows inserted before the service has answered the join would not be sent to this channel, so
    // nothing may be posted earlier.
    await new Promise<void>(resolve => channel.subscribe(status => status === SUBSCRIBED && resolve()))
  }
  const [mira, eve] = [await signIn('Mira'), await signIn('Eve')]
  // Both listen for the same event, so anything under 'eve' in `heard` would be a row that reached
  // the wrong account.
  await Promise.all([listen(mira, 'mira'), listen(eve, 'eve')])
  const { data: webhook } = await tablesOf(mira).from('webhooks').insert({ name: 'w' }).select().single()
  const post = (token: string, body: string) =>
    fetch(`${server.url}/functions/v1/webhook/${token}`, { method: 'POST', body, headers: { 'X-From': 'ci' } })
  expect((await post('wrong', '{}')).status).toBe(404)
  // Posts one after another, so that the order in `heard` is certain.
  for (const body of ['{"a":1}', 'plain', '']) expect((await post(webhook.webhook_token, body)).status).toBe(200)
  // The rows come over another connection and may arrive after the answers to the posts.
  await vi.waitFor(() => expect(heard).toHaveLength(3))
  // JSON is parsed, other text stays a string and an empty body becomes null. Node.js writes
  // header names in lower case.
  expect(heard).toMatchObject([
    ['mira', { webhook_id: webhook.id, payload_body: { a: 1 }, payload_headers: { 'x-from': 'ci' } }],
    ['mira', { payload_body: 'plain' }],
    ['mira', { payload_body: null }],
  ])
})

test('whoever does not have the key gets nowhere, even with a token', async () => {
  const mira = await signIn('Mira')
  expect(keepConnection).toHaveBeenCalled()
  // Signing in has used the key and was counted, so the calls are cleared to let the last check
  // speak for requests without it.
  keepConnection.mockClear()
  const headers = { Authorization: `Bearer ${mira.access_token}` }
  for (const path of [
    'rest/v1/profiles',
    'rest/v1/automations',
    'auth/v1/user',
    'auth/v1/token?grant_type=refresh_token',
  ]) {
    for (const apikey of ['', 'wrong']) {
      const method = path.includes('token') ? 'POST' : 'GET'
      expect((await fetch(`${server.url}/${path}`, { method, headers: { ...headers, apikey } })).status).toBe(401)
    }
  }
  const upgrade = { Connection: 'Upgrade', Upgrade: 'websocket' }
  // The URL parser rejects `//` even with a base address, and such a request must still get an
  // answer.
  for (const path of ['/realtime/v1/websocket?apikey=wrong&vsn=2.0.0', '//']) {
    // A refused upgrade arrives as an ordinary response, while an accepted one would raise
    // `upgrade` instead. fetch cannot send these headers.
    const [answer] = (await once(request(server.url, { path, headers: upgrade }).end(), 'response')) as [
      IncomingMessage,
    ]
    expect(answer.statusCode).toBe(401)
  }
  expect((await fetch(`${server.url}/auth/v1/`)).ok).toBe(true)
  expect(keepConnection).not.toHaveBeenCalled()
  // The page is for everybody, but only the program with the key makes an account of the name.
  expect((await askForCode('Eve', 'verifier')).code).toBeTruthy()
  const database = new DatabaseSync(join(folder, 'account.db'), { readOnly: true })
  // Eve has a code but no row, because the account is only created when the code is exchanged.
  expect(database.prepare('SELECT name FROM accounts').all()).toEqual([{ name: 'Mira' }])
  database.close()

  // The server is still running, so SQLite's additional files are in the folder as well. The mask
  // leaves just the permission bits, and the refresh token must not be found because only its hash
  // is stored.
  for (const name of readdirSync(folder)) {
    expect(statSync(join(folder, name)).mode & 0o777).toBe(0o600)
    expect(readFileSync(join(folder, name)).includes(mira.refresh_token)).toBe(false)
  }
})

test('a restart keeps everything, and the port unless somebody else has taken it', async () => {
  const { url, key } = server
  const mira = await signIn('Mira')
  await tablesOf(mira).from('webhooks').insert({ name: 'w' })
  // Builds its client anew for each call and so follows `server` to a new port. Mira's token stays
  // valid, because the signing key is kept in the file.
  const secretOf = async () => (await tablesOf(mira).from('webhooks').select('webhook_token').single()).data
  const secret = await secretOf()
  server.dispose()
  server = await start()
  expect(server).toMatchObject({ url, key })
  // The first request may still use a connection to the old server.
  await vi.waitFor(async () => expect((await tablesOf(mira).from('profiles').select()).data).toHaveLength(1))
  expect(await secretOf()).toEqual(secret)

  server.dispose()
  // Takes the port while the service is down, so that the next start has to move.
  const other = createServer((_, response) => response.end()).listen(Number(new URL(url).port), '127.0.0.1')
  onTestFinished(() => void other.close())
  server = await start()
  const moved = server.url
  expect(moved).not.toBe(url)
  expect(warn).toHaveBeenCalledOnce()
  // The other program may have received requests with the old one.
  const renewed = await secretOf()
  expect(renewed).toEqual({ webhook_token: expect.stringMatching(/^\w{64}$/) })
  expect(renewed).not.toEqual(secret)
  // The new port was stored along with the move, so this start keeps it although the first one was
  // different.
  server.dispose()
  server = await start()
  expect(server.url).toBe(moved)
})
