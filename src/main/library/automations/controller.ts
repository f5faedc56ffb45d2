import type { Automation, AutomationRun } from '#shared/automations.ts'
import { createRPCController } from '#shared/rpc.ts'

import {
  createAutomation,
  deleteAutomation,
  findAutomation,
  listAutomations,
  listRuns,
  updateAutomation,
} from './automations.ts'
import { deleteHost, listHosts, registerHost } from './hosts.ts'
import { toAutomation } from './rows.ts'
import { runAutomationNow } from './run-automation.ts'
import { isValidSchedule, previewSchedule } from './schedules.ts'
import { createWebhook, deleteWebhook, listWebhooks, regenerateWebhookToken } from './webhooks.ts'

/** All but the two about schedules throw with the reason when nobody is signed in or the account service refuses. */
export const automationsController = createRPCController({
  list: listAutomations,
  async get(id: string): Promise<Automation | null> {
    const row = await findAutomation(id).catch(() => undefined)
    return row ? toAutomation(row) : null
  },
  create: createAutomation,
  update: updateAutomation,
  delete: deleteAutomation,
  /** Resolves when the run is in the history. The agent starts afterwards. */
  runNow: runAutomationNow,

  listRuns: (id: string, limit = 20): Promise<AutomationRun[]> => listRuns({ of: id, limit }),
  /** `automationName` is always null. The window knows the names. */
  async listAllRuns(limit = 50): Promise<(AutomationRun & { automationName: null })[]> {
    return (await listRuns({ limit })).map(run => ({ ...run, automationName: null }))
  },

  listHosts,
  registerHost,
  deleteHost,

  listWebhooks,
  createWebhook,
  deleteWebhook,
  regenerateWebhookToken,

  previewSchedule,
  isValidSchedule,
})
