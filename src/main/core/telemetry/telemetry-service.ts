import { randomUUID } from 'node:crypto'

import { LIB_NAME } from '#shared/product.ts'

import { withoutWaiting } from '../db/index.ts'
import { env } from '../env/index.ts'
import { KV } from '../kv/index.ts'
import { fetchFeatureFlags, normalizeHost, type PostHogProject, sendEvent } from './posthog.ts'
import { type EventProperties, sanitizeProperties } from './properties.ts'

export interface TelemetryStatus {
  /** Events are sent now. */
  enabled: boolean
  envDisabled: boolean
  userOptOut: boolean
  hasKeyAndHost: boolean
  session_id: string | null
  instance_id: string | null
}

export interface AppDetails {
  version: string
  /** Of the desktop layer that shows the window. */
  shellVersion: string
  isPackaged: boolean
}

/** Values that are kept between runs. */
interface Stored {
  instanceId: string
  /** The person's choice: "true" or "false". */
  enabled: string
  lastActiveDate: string
  lastSessionId: string
  lastHeartbeatTs: string
}

interface Identity {
  userName: string
  accountId: string | null
  email: string | null
}

const HEARTBEAT_MS = 60_000

/**
 * Optional product analytics. Nothing is sent without the build's key and host, or after the person or the environment
 * has opted out. Callers never wait for a request and never see its errors.
 */
export class TelemetryService {
  readonly #store = new KV<Stored>('telemetry')
  readonly #env: typeof env
  #project: PostHogProject = { key: '', host: '' }
  #app: AppDetails | undefined
  #installSource: string | undefined
  #envDisabled = false
  #userOptOut = false
  #sessionId: string | undefined
  /** Identifies this installation, not a person. Nothing is sent without it. */
  #instanceId: string | undefined
  #lastActiveDate: string | undefined
  #identity: Identity | undefined
  #featureFlags: Record<string, boolean> = {}
  #heartbeat: NodeJS.Timeout | undefined

  constructor(configuration = env) {
    this.#env = configuration
  }

  initialize({ installSource, app }: { installSource?: string; app?: AppDetails } = {}): void {
    const { build, runtime } = this.#env
    this.#envDisabled = ['false', '0', 'no'].includes((runtime.TELEMETRY_ENABLED ?? '').toLowerCase())
    this.#project = { key: build.POSTHOG_KEY ?? '', host: normalizeHost(build.POSTHOG_HOST ?? '') }
    this.#installSource = installSource ?? runtime.INSTALL_SOURCE
    this.#app = app
    this.#sessionId = randomUUID()

    const stored = this.#readStored()
    this.#instanceId = stored.instanceId || randomUUID()
    if (!stored.instanceId) this.#store.set('instanceId', this.#instanceId)
    this.#userOptOut = stored.enabled === 'false'
    this.#lastActiveDate = stored.lastActiveDate

    // A clean exit deletes both values, so the last run has crashed if they exist.
    const lastSign = Date.parse(stored.lastHeartbeatTs ?? '')
    if (stored.lastSessionId && !Number.isNaN(lastSign)) {
      this.#send('app_closed', { was_crash: true, event_ts_ms: lastSign, session_id: stored.lastSessionId })
    }
    this.#store.set('lastSessionId', this.#sessionId)

    this.#send('app_started')
    this.checkAndReportDailyActiveUser()
    clearInterval(this.#heartbeat)
    const beat = () => this.#store.set('lastHeartbeatTs', new Date().toISOString())
    this.#heartbeat = setInterval(() => withoutWaiting(beat), HEARTBEAT_MS)
    this.#heartbeat.unref()
  }

  dispose(): void {
    if (!this.#heartbeat) return
    clearInterval(this.#heartbeat)
    this.#heartbeat = undefined
    this.#store.del('lastSessionId')
    this.#store.del('lastHeartbeatTs')
  }

  capture(event: string, properties: EventProperties = {}): void {
    this.#send(event, { ...properties, event_ts_ms: Date.now(), session_id: this.#sessionId })
  }

  captureException(error: unknown, properties: EventProperties = {}): void {
    const { message, name, stack } = error instanceof Error ? error : new Error(String(error))
    this.#send('$exception', {
      $exception_message: message || 'Unknown error',
      $exception_type: name || 'Error',
      $exception_stack_trace_raw: stack ?? '',
      ...properties,
    })
  }

  /** Ties this installation to the signed-in account and asks for its feature flags. */
  async identify(userName: string, accountId: string | null, email: string | null): Promise<void> {
    if (!userName) return
    const identity = { userName, accountId, email }
    this.#identity = identity
    if (!this.#canSend()) return
    await sendEvent(this.#project, '$identify', {
      distinct_id: this.#instanceId,
      $set: { ...(email && { email }), ...this.#baseProperties() },
    })
    if (!this.#canSend()) return
    const flags = await fetchFeatureFlags(this.#project, this.#instanceId ?? '', {
      github_username: userName,
      ...(accountId && { account_id: accountId }),
      ...(email && { email }),
    })
    // Someone else may have signed in while the answer was on its way.
    if (flags && this.#identity === identity) this.#featureFlags = flags
  }

  clearIdentity(): void {
    this.#identity = undefined
    this.#featureFlags = {}
  }

  getFeatureFlags(): Record<string, boolean> {
    // Nobody else could turn a feature on in a build without the service for feature flags.
    return this.#hasKeyAndHost() ? this.#featureFlags : this.#env.featureFlags
  }

  getTelemetryStatus(): TelemetryStatus {
    return {
      enabled: this.#canSend(),
      envDisabled: this.#envDisabled,
      userOptOut: this.#userOptOut,
      hasKeyAndHost: this.#hasKeyAndHost(),
      session_id: this.#sessionId ?? null,
      instance_id: this.#instanceId ?? null,
    }
  }

  setTelemetryEnabledViaUser(enabled: boolean): void {
    this.#userOptOut = !enabled
    // Throws when the choice cannot be stored, since an opt-out must survive a restart.
    this.#store.setOrThrow('enabled', String(!this.#userOptOut))
  }

  /** One event for each day (in UTC) on which the program is used. */
  checkAndReportDailyActiveUser(): void {
    const today = new Date().toISOString().slice(0, 'YYYY-MM-DD'.length)
    if (!this.#canSend() || this.#lastActiveDate === today) return
    this.#send('daily_active_user', { date: today, timezone: timeZone() })
    this.#lastActiveDate = today
    this.#store.set('lastActiveDate', today)
  }

  #send(event: string, properties: EventProperties = {}): void {
    if (!this.#canSend()) return
    void sendEvent(this.#project, event, {
      distinct_id: this.#instanceId,
      ...this.#baseProperties(),
      ...sanitizeProperties(properties),
    })
  }

  #canSend(): boolean {
    return !this.#envDisabled && !this.#userOptOut && this.#hasKeyAndHost() && Boolean(this.#instanceId)
  }

  #hasKeyAndHost(): boolean {
    return this.#project.key !== '' && this.#project.host !== ''
  }

  #baseProperties(): EventProperties {
    return {
      schema_version: 1,
      app_version: this.#app?.version ?? 'unknown',
      build_variant: this.#env.build.BUILD_VARIANT,
      source: 'desktop_app',
      electron_version: this.#app?.shellVersion,
      platform: process.platform,
      arch: process.arch,
      is_dev: !this.#app?.isPackaged,
      install_source: this.#installSource ?? (this.#app?.isPackaged ? 'dmg' : 'dev'),
      $lib: LIB_NAME,
      ...(this.#identity && { github_username: this.#identity.userName }),
      ...(this.#identity?.accountId && { account_id: this.#identity.accountId }),
    }
  }

  #readStored(): Partial<Stored> {
    try {
      return this.#store.getAll()
    } catch {
      // The person may have opted out. Nothing is sent while that is unknown.
      return { enabled: 'false' }
    }
  }
}

function timeZone(): string {
  return Intl.DateTimeFormat().resolvedOptions().timeZone || 'unknown'
}

export const telemetryService = new TelemetryService()
