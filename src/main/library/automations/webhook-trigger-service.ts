/*
 * Listens for new rows in `webhook_events` over a realtime channel and runs the automations that
 * belong to their webhook. `initialize` closes the former channel before it opens one, and a
 * failed start or a closed channel leads back to it after a pause. Each announced row is checked
 * against the ids seen before, matched with enabled automations whose project is on this computer,
 * and handed on as a run that is remembered first.
 */
import type { RealtimeChannel } from '@supabase/realtime-js'

import { errorMessage } from '#shared/error-message.ts'

import { tolvanAccountService as account } from '../../core/account/index.ts'
import { log } from '../../core/log/index.ts'
import { getProjectById } from '../../workspace/projects/index.ts'
import { rememberRun } from './own-runs.ts'
import type { WebhookPayload } from './prompt.ts'
import type { AutomationRow } from './rows.ts'
import { nextMoment, runAutomation } from './run-automation.ts'

const RETRY_MS = 2000
/** The service can announce an event again, but not much later. */
const REMEMBERED_EVENTS = 1000

interface WebhookEvent {
  id: string
  webhook_id: string
  payload_body: unknown
  payload_headers: WebhookPayload['headers'] | null
}

/** Runs the automations of a webhook when something is posted to it. */
export class WebhookTriggerService {
  /** Replaced by each initialisation, so that an earlier one that is still under way opens no channel. */
  #current: { close?: () => Promise<void> } | undefined
  #retry: NodeJS.Timeout | undefined
  readonly #seen = new Set<string>()

  async initialize(): Promise<void> {
    await this.dispose()
    const own: { close?: () => Promise<void> } = {}
    this.#current = own
    try {
      const client = await account.getSupabaseClient()
      if (this.#current !== own) return
      const channel = client.channel(`webhook-trigger-${Date.now()}`)
      own.close = () => client.removeChannel(channel)
      this.#listen(channel, () => this.#current === own)
      log.info('WebhookTriggerService: started')
    } catch {
      // Without a session another try would fail as well, so the service then stays idle until it
      // is initialised again.
      if (this.#current === own && (await account.getSession()).isSignedIn) this.#tryAgain()
    }
  }

  async dispose(): Promise<void> {
    const last = this.#current
    // Must come before the channel is closed: closing it reports CLOSED, and if it still counted
    // as current, that would schedule a new start.
    this.#current = undefined
    clearTimeout(this.#retry)
    await last?.close?.()
  }

  #listen(channel: RealtimeChannel, isCurrent: () => boolean): void {
    const inserts = { event: 'INSERT', schema: 'public', table: 'webhook_events' } as const
    channel
      .on<WebhookEvent>('postgres_changes', inserts, ({ new: event }) => void this.#handle(event))
      .subscribe(status => {
        log.info('WebhookTriggerService: realtime status', { status })
        // The client repairs a broken connection by itself, but not a channel that the service has closed.
        if ((status as string) === 'CLOSED' && isCurrent()) this.#tryAgain()
      })
  }

  #tryAgain(): void {
    clearTimeout(this.#retry)
    this.#retry = setTimeout(() => void this.initialize(), RETRY_MS)
  }

  async #handle({ id, webhook_id, payload_body: body, payload_headers }: WebhookEvent): Promise<void> {
    if (this.#seen.has(id)) return
    // Noted before the first await, so that a repeat arriving during the query is dropped too.
    this.#seen.add(id)
    // A set keeps the order of insertion, so its first value is the oldest: id 1001 pushes out id
    // 1.
    if (this.#seen.size > REMEMBERED_EVENTS) this.#seen.delete(this.#seen.values().next().value!)
    // One time for all automations of this event, but different for each event: two in the same
    // millisecond get times one millisecond apart.
    const scheduledFor = nextMoment()
    try {
      const { data } = await account.ask(client =>
        client
          .from('automations')
          .select()
          .match({ webhook_id, trigger_type: 'webhook', enabled: true })
          .is('host_id', null)
          .throwOnError(),
      )
      // Another computer of the person has the other projects.
      const wanted = (data as AutomationRow[]).filter(({ project_id }) => getProjectById(project_id))
      const payload = { body, headers: payload_headers ?? {} }
      await Promise.all(
        wanted.map(async automation => {
          const run = await rememberRun(automation.id, scheduledFor, { isClaimed: true })
          await runAutomation(automation, run, payload)
        }),
      )
    } catch (error) {
      log.warn('WebhookTriggerService: query error', { error: errorMessage(error) })
    }
  }
}

export const webhookTriggerService = new WebhookTriggerService()
