import { errorMessage } from '#shared/error-message.ts'

import { tolvanAccountService as account } from '../../core/account/index.ts'
import { KV } from '../../core/kv/index.ts'
import { log } from '../../core/log/index.ts'
import { findAutomation } from './automations.ts'
import type { RunRow } from './rows.ts'

type RunEnd = Pick<RunRow, 'status' | 'error' | 'completed_at'>

export interface OwnRun {
  accountId: string
  automationId: string
  scheduledFor: string
  /** False while it is not known whether this program or another one runs the automation at this time. */
  isClaimed: boolean
  /** Absent while the run is at work, and after the program has ended in the middle of it. */
  end?: RunEnd
}

/**
 * The runs of this program whose end is not in the account's history yet. They are stored here, because the history
 * does not tell which computer a run belongs to.
 */
const unfinished = new KV<Record<string, OwnRun>>('automation-runs')
/** The keys of those that are still at work. */
const atWork = new Set<string>()

const keyOf = ({ automationId, scheduledFor }: OwnRun) => `${automationId} ${scheduledFor}`

/** Remembers a run. Call this before anything is written to the account, so that no interrupted run gets lost. */
export async function rememberRun(
  automationId: string,
  scheduledFor: string,
  { isClaimed }: { isClaimed: boolean },
): Promise<OwnRun> {
  const accountId = await account.getAuthenticatedUserId()
  const run = { accountId, automationId, scheduledFor, isClaimed }
  unfinished.setOrThrow(keyOf(run), run)
  atWork.add(keyOf(run))
  return run
}

export function claimRun(run: OwnRun): void {
  run.isClaimed = true
  unfinished.setOrThrow(keyOf(run), run)
}

export function forgetRun(run: OwnRun): void {
  unfinished.del(keyOf(run))
  atWork.delete(keyOf(run))
}

/** Call this when the service may have done what was asked, or not. `settleRuns` finds out later. */
export function leaveRun(run: OwnRun, error: unknown): void {
  run.end = endOf(error)
  unfinished.set(keyOf(run), run)
  atWork.delete(keyOf(run))
}

/** Writes the end of a run to the history, now or when the account service can be reached. */
export async function endRun(run: OwnRun, error?: unknown): Promise<void> {
  run.end = endOf(error)
  unfinished.set(keyOf(run), run)
  await settle(run)
  atWork.delete(keyOf(run))
}

/** Corrects the history where it has runs of this program that were interrupted, or whose end could not be written. */
export async function settleRuns(): Promise<void> {
  const left = Object.values(unfinished.getAll()).flatMap(run => (run && !atWork.has(keyOf(run)) ? run : []))
  if (left.length === 0) return
  const accountId = await account.getAuthenticatedUserId()
  await Promise.all(left.filter(run => run.accountId === accountId).map(settle))
}

async function settle(run: OwnRun): Promise<void> {
  try {
    if (await isOurs(run)) await writeEnd(run)
    forgetRun(run)
  } catch (error) {
    // The service has refused it, because the automation was deleted.
    if (isRefusal(error)) forgetRun(run)
    else log.warn('The end of an automation could not be recorded yet', { error: errorMessage(error) })
  }
}

/** The program may have ended while it claimed the run. If the time is still due, nobody has. */
async function isOurs({ isClaimed, automationId, scheduledFor }: OwnRun): Promise<boolean> {
  return isClaimed || (await findAutomation(automationId))?.next_run_at !== scheduledFor
}

async function writeEnd({ isClaimed, automationId, scheduledFor, ...run }: OwnRun): Promise<void> {
  const key = { automation_id: automationId, scheduled_for: scheduledFor }
  const end = run.end ?? endOf(new Error('App restarted during execution'))
  if (isClaimed) {
    const { data } = await account.ask(client =>
      client.from('automation_runs').update(end).match(key).eq('status', 'running').select('id').throwOnError(),
    )
    if ((data as unknown[]).length > 0) return
  }
  const { data: ended } = await account.ask(client =>
    client.from('automation_runs').select('id').match(key).throwOnError(),
  )
  if ((ended as unknown[]).length > 0) return
  await account.ask(client =>
    client
      .from('automation_runs')
      .insert({ ...key, ...end })
      .throwOnError(),
  )
}

/** Whether the service has answered that a row may not be written, with a code of the database. */
export function isRefusal(error: unknown): boolean {
  return /^(23|42)\w{3}$/.test(String((error as { code?: unknown } | null)?.code))
}

function endOf(error: unknown): RunEnd {
  const completed_at = new Date().toISOString()
  if (error === undefined) return { status: 'completed', error: null, completed_at }
  return { status: 'failed', error: errorMessage(error).slice(0, 10_000), completed_at }
}
