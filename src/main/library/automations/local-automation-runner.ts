import { errorMessage } from '#shared/error-message.ts'

import { tolvanAccountService as account } from '../../core/account/index.ts'
import { log } from '../../core/log/index.ts'
import { getProjectById } from '../../workspace/projects/index.ts'
import { claimRun, endRun, forgetRun, leaveRun, rememberRun, settleRuns } from './own-runs.ts'
import type { AutomationRow } from './rows.ts'
import { runAutomation } from './run-automation.ts'
import { computeNextRunAt } from './schedules.ts'

const TICK_INTERVAL_MS = 60_000

/** Runs the automations that are due, if this computer has their project. */
export class LocalAutomationRunner {
  #timer: NodeJS.Timeout | undefined
  #lastTurn = 0
  /** The ids of the automations that are being run. */
  readonly #running = new Set<string>()

  /** Looks at once, and then every minute. */
  initialize(): void {
    this.dispose()
    this.#lastTurn = Date.now()
    this.#timer = setInterval(() => {
      const hasSlept = Date.now() - this.#lastTurn > 2 * TICK_INTERVAL_MS
      this.#lastTurn = Date.now()
      // A computer that wakes up has no network yet, and the run of this morning would fail for that.
      if (!hasSlept) void this.#tick()
    }, TICK_INTERVAL_MS)
    void this.#tick()
    log.info('LocalAutomationRunner: started')
  }

  /** Does not end what is running. */
  dispose(): void {
    clearInterval(this.#timer)
    this.#timer = undefined
  }

  async #tick(): Promise<void> {
    try {
      if (!(await account.getSession()).isSignedIn) return
      // An interrupted run has to be known before the same automation is looked at again.
      await settleRuns()
      const { data } = await account.ask(client =>
        client
          .from('automations')
          .select()
          .eq('enabled', true)
          .eq('trigger_type', 'cron')
          .is('host_id', null)
          .lte('next_run_at', new Date().toISOString())
          .throwOnError(),
      )
      for (const automation of data as AutomationRow[]) {
        // Another computer of the person has the other projects.
        if (getProjectById(automation.project_id)) void this.#runOnce(automation)
      }
    } catch (error) {
      log.warn('LocalAutomationRunner: query error', { error: errorMessage(error) })
    }
  }

  async #runOnce(automation: AutomationRow): Promise<void> {
    const { id } = automation
    if (this.#running.has(id)) return
    this.#running.add(id)
    try {
      await this.#run(automation)
    } catch (error) {
      log.error('LocalAutomationRunner: failed to run an automation', { id, error: errorMessage(error) })
    } finally {
      this.#running.delete(id)
    }
  }

  async #run(automation: AutomationRow): Promise<void> {
    const { id, schedule, timezone, next_run_at: dueAt } = automation
    if (dueAt === null) return
    let next: string | null = null
    let fault: unknown
    try {
      next = computeNextRunAt(schedule ?? '', timezone ?? 'UTC')
    } catch (error) {
      fault = error
    }
    const run = await rememberRun(id, dueAt, { isClaimed: false })
    try {
      // Several programs may see that the automation is due, but only one of them can move the time on.
      const { data } = await account.ask(client =>
        client
          .from('automations')
          .update({ next_run_at: next })
          .match({ id, next_run_at: dueAt, enabled: true })
          .select('id')
          .throwOnError(),
      )
      if ((data as unknown[]).length === 0) {
        forgetRun(run)
        return
      }
      claimRun(run)
    } catch (error) {
      // The next tick finds out whether the time was moved on.
      leaveRun(run, error)
      throw error
    }
    // Then it waits for another schedule, and the history says why.
    if (fault) await endRun(run, fault)
    else await runAutomation(automation, run)
  }
}

export const localAutomationRunner = new LocalAutomationRunner()
