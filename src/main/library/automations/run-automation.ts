import { errorMessage } from '#shared/error-message.ts'

import { log } from '../../core/log/index.ts'
import { findAutomation } from './automations.ts'
import { insertRow } from './changes.ts'
import { endRun, forgetRun, isRefusal, rememberRun, type OwnRun } from './own-runs.ts'
import { buildPrompt, type WebhookPayload } from './prompt.ts'
import type { AutomationRow } from './rows.ts'
import { startAgent } from './start-agent.ts'

/** Resolves when the agent was started or the run has failed. Does not throw, since the history has the reason. */
export async function runAutomation(automation: AutomationRow, run: OwnRun, payload?: WebhookPayload): Promise<void> {
  const context = { automationId: automation.id, taskId: automation.task_id }
  try {
    await recordStart(run)
  } catch (error) {
    log.warn('runAutomation: could not insert run (possible duplicate)', { ...context, error: errorMessage(error) })
    return
  }
  await execute(automation, run, payload)
}

/** Starts an automation because the person asks for it. Resolves when the run is in the history. */
export async function runAutomationNow(id: string): Promise<void> {
  const automation = await findAutomation(id)
  if (!automation) throw new Error('Automation not found')
  const run = await rememberRun(id, nextMoment(), { isClaimed: true })
  await recordStart(run)
  void execute(automation, run)
}

let lastMoment = 0

/** The current time, but never the same twice, because an automation can have only one run for each time. */
export function nextMoment(): string {
  lastMoment = Math.max(Date.now(), lastMoment + 1)
  return new Date(lastMoment).toISOString()
}

async function recordStart(run: OwnRun): Promise<void> {
  const row = {
    automation_id: run.automationId,
    host_id: null,
    status: 'running',
    scheduled_for: run.scheduledFor,
    started_at: new Date().toISOString(),
  }
  try {
    await insertRow('automation_runs', row)
  } catch (error) {
    if (isRefusal(error)) forgetRun(run)
    // The row may have been written although the answer got lost.
    else await endRun(run, error)
    throw error
  }
}

async function execute(automation: AutomationRow, run: OwnRun, payload?: WebhookPayload): Promise<void> {
  const context = { automationId: automation.id, taskId: automation.task_id, scheduledFor: run.scheduledFor }
  try {
    log.info('runAutomation: creating conversation', context)
    await startAgent(automation, buildPrompt(automation, payload))
  } catch (error) {
    log.error('runAutomation: run failed', { ...context, error: errorMessage(error) })
    await endRun(run, error)
    return
  }
  await endRun(run)
  log.info('runAutomation: conversation created', context)
}
