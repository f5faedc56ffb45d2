import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { startHttpService } from '../../../../tests/support/http-service.ts'
import { freshDatabase } from '../db/testing.ts'
import type { env } from '../env/index.ts'
import { normalizeHost } from './posthog.ts'
import { TelemetryService } from './telemetry-service.ts'

type Env = typeof env
interface Sent {
  api_key: string
  event: string
  properties: Record<string, unknown>
}

beforeEach(freshDatabase)

let posthog: Awaited<ReturnType<typeof startHttpService>>
let patience: AbortController
const services: TelemetryService[] = []
beforeEach(async () => {
  posthog = await startHttpService()
  vi.spyOn(globalThis, 'fetch')
  // Requests time out only when a test says so, not because the machine is slow.
  patience = new AbortController()
  vi.spyOn(AbortSignal, 'timeout').mockImplementation(() => patience.signal)
})
afterEach(async () => {
  for (const service of services.splice(0)) service.dispose()
  vi.useRealTimers()
  vi.restoreAllMocks()
  await posthog.close()
})

function start({ runtime = {}, build = {}, featureFlags = {} }: Partial<Env> = {}) {
  const defaults = { BUILD_VARIANT: 'canary', POSTHOG_KEY: 'key', POSTHOG_HOST: `${posthog.url}/` } as const
  const service = new TelemetryService({ runtime, featureFlags, build: { ...defaults, ...build } })
  services.push(service)
  service.initialize({ installSource: 'dmg', app: { version: '1.2.3', shellVersion: '156', isPackaged: true } })
  return service
}

/** The event as the service received it. */
async function received(event: string): Promise<Sent> {
  const { body } = await posthog.request(request => (request.body as Sent).event === event)
  return body as Sent
}

/** The events sent since the last call. Requests start at once, so an event that is missing here was never sent. */
function sentEvents(): string[] {
  const bodies = vi.mocked(fetch).mock.calls.map(([, init]) => JSON.parse(init?.body as string) as Sent)
  vi.mocked(fetch).mockClear()
  return bodies.map(body => body.event)
}

test('an event carries the installation, the base properties and the allowed properties of the caller', async () => {
  const service = start()
  service.capture('agent_run_finished', {
    user_agent: 'x',
    component: ` ${'c'.repeat(150)} `,
    exit_code: 5_000_000,
    source: 'sidebar',
    state: { nested: true },
    success: false,
    count: Number.NaN,
    session_id: 'mine',
    event_ts_ms: 1,
  })
  const { api_key, properties } = await received('agent_run_finished')
  const { instance_id, session_id } = service.getTelemetryStatus()
  expect(api_key).toBe('key')
  expect(properties).toEqual({
    distinct_id: instance_id,
    schema_version: 1,
    app_version: '1.2.3',
    build_variant: 'canary',
    electron_version: '156',
    platform: process.platform,
    arch: process.arch,
    is_dev: false,
    install_source: 'dmg',
    $lib: 'tolvan',
    component: 'c'.repeat(100),
    exit_code: 1_000_000,
    source: 'sidebar',
    success: false,
    count: null,
    session_id,
    event_ts_ms: expect.any(Number),
  })
  expect(Math.abs(Number(properties.event_ts_ms) - Date.now())).toBeLessThan(60_000)

  service.captureException('no error at all', { $exception_stack_trace_raw: 's'.repeat(5000) })
  expect((await received('$exception')).properties).toMatchObject({
    $exception_message: 'no error at all',
    $exception_type: 'Error',
    $exception_stack_trace_raw: 's'.repeat(2000),
  })
})

test.for<[string, Partial<Env>, { enabled: boolean; envDisabled: boolean; hasKeyAndHost: boolean }]>([
  ['NO', { runtime: { TELEMETRY_ENABLED: 'NO' } }, { enabled: false, envDisabled: true, hasKeyAndHost: true }],
  ['0', { runtime: { TELEMETRY_ENABLED: '0' } }, { enabled: false, envDisabled: true, hasKeyAndHost: true }],
  ['off', { runtime: { TELEMETRY_ENABLED: 'off' } }, { enabled: true, envDisabled: false, hasKeyAndHost: true }],
  ['no key', { build: { POSTHOG_KEY: '' } }, { enabled: false, envDisabled: false, hasKeyAndHost: false }],
  ['no host', { build: { POSTHOG_HOST: ' ' } }, { enabled: false, envDisabled: false, hasKeyAndHost: false }],
])('the environment and the build decide whether anything is sent: %s', async ([, settings, expected]) => {
  const service = start(settings)
  await service.identify('ada', 'a1', null)
  expect(service.getTelemetryStatus()).toMatchObject(expected)
  expect(sentEvents().length > 0).toBe(expected.enabled)
})

test('an opt-out applies at once and after a restart, until the person opts in', () => {
  const service = start()
  expect(sentEvents()).toEqual(['app_started', 'daily_active_user'])
  service.setTelemetryEnabledViaUser(false)
  service.capture('task_created')
  start().checkAndReportDailyActiveUser()
  expect(sentEvents()).toEqual([])
  service.setTelemetryEnabledViaUser(true)
  service.capture('task_created')
  expect(sentEvents()).toEqual(['task_created'])
})

test('a crashed run is reported by the next one, with the time of its last heartbeat', async () => {
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'], now: Date.UTC(2030, 0, 1) })
  const crashed = start()
  vi.advanceTimersByTime(130_000)
  const next = start()
  expect((await received('app_closed')).properties).toMatchObject({
    was_crash: true,
    event_ts_ms: Date.UTC(2030, 0, 1, 0, 2),
    session_id: crashed.getTelemetryStatus().session_id,
  })
  expect(next.getTelemetryStatus().instance_id).toBe(crashed.getTelemetryStatus().instance_id)

  for (const service of services) service.dispose()
  sentEvents()
  start()
  expect(sentEvents()).toEqual(['app_started'])
})

test('each day of use is reported once', () => {
  vi.useFakeTimers({ toFake: ['Date'], now: Date.UTC(2030, 0, 1, 23, 59) })
  const service = start()
  service.checkAndReportDailyActiveUser()
  expect(sentEvents()).toEqual(['app_started', 'daily_active_user'])
  vi.setSystemTime(Date.UTC(2030, 0, 2))
  service.checkAndReportDailyActiveUser()
  expect(sentEvents()).toEqual(['daily_active_user'])
})

test('a signed-in person is identified and gets the boolean feature flags', async () => {
  const flags = { a: true, b: 'false', c: 'variant' }
  posthog.answer('/decide/?v=3', () => ({ body: { featureFlags: flags } }))
  const service = start()
  await service.identify('ada', 'a1', 'ada@example.com')
  expect((await received('$identify')).properties).toMatchObject({
    $set: { email: 'ada@example.com', github_username: 'ada', account_id: 'a1', source: 'desktop_app' },
  })
  const asked = await posthog.request(({ path }) => path.startsWith('/decide'))
  expect(asked.body).toEqual({
    api_key: 'key',
    distinct_id: service.getTelemetryStatus().instance_id,
    person_properties: { github_username: 'ada', account_id: 'a1', email: 'ada@example.com' },
  })
  expect(service.getFeatureFlags()).toEqual({ a: true, b: false })

  posthog.answer('/decide/?v=3', () => ({ status: 500 }))
  await service.identify('ada', 'a1', 'ada@example.com')
  expect(service.getFeatureFlags()).toEqual({ a: true, b: false })

  posthog.answer('/decide/?v=3', () => {
    service.clearIdentity()
    return { body: { featureFlags: flags } }
  })
  await service.identify('ada', 'a1', 'ada@example.com')
  expect(service.getFeatureFlags()).toEqual({})
})

test('the environment turns features on where no service does', () => {
  const featureFlags = { 'workspace-provider': true }
  expect(start({ featureFlags, build: { POSTHOG_KEY: '' } }).getFeatureFlags()).toEqual(featureFlags)
  expect(start({ featureFlags }).getFeatureFlags()).toEqual({})
})

test('a lost or silent connection does not affect the caller', async () => {
  posthog.answer('/capture/', ({ body }) => ((body as Sent).event === '$identify' ? new Promise(() => {}) : 'cut'))
  posthog.answer('/decide/?v=3', () => 'cut')
  const service = start()
  const identified = service.identify('ada', null, null)
  const { abandoned } = await posthog.request(({ body }) => (body as Sent).event === '$identify')
  patience.abort()
  await Promise.all([abandoned, identified])
  expect(vi.mocked(AbortSignal).timeout).toHaveBeenCalledWith(5000)
  expect(service.getFeatureFlags()).toEqual({})
})

test('the host gets its scheme and loses its last slashes', () => {
  expect(normalizeHost(' eu.example.com// ')).toBe('https://eu.example.com')
  expect(normalizeHost('HTTP://example.com/')).toBe('HTTP://example.com')
})
