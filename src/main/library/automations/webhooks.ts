/*
 * Keeps the person's webhooks in the account service and returns them with the address that
 * `toWebhook` builds from their token.
 */
import { randomBytes } from 'node:crypto'

import type { Webhook } from '#shared/automations.ts'

import { tolvanAccountService as account } from '../../core/account/index.ts'
import { change, deleteRow, insertRow, settleChanges, updateRow } from './changes.ts'
import { toWebhook, type WebhookRow } from './rows.ts'

export async function listWebhooks(): Promise<Webhook[]> {
  // Comes before the query, so that the list is read after changes still under way.
  await settleChanges()
  const { data } = await account.ask(client =>
    client.from('webhooks').select().order('created_at', { ascending: false }).throwOnError(),
  )
  return (data as WebhookRow[]).map(toWebhook)
}

export async function createWebhook({ name }: { name: string }): Promise<Webhook> {
  const user_id = await account.getAuthenticatedUserId()
  return toWebhook(await change(insertRow('webhooks', { user_id, name })))
}

export const deleteWebhook = (id: string) => change(deleteRow('webhooks', id))

/** Gives the webhook a new address. The former one stops working at once. */
export async function regenerateWebhookToken(id: string): Promise<Webhook> {
  // The 32 random bytes become 64 hexadecimal digits, which can stand in a URL without escaping.
  // The returned row already has the new address.
  return toWebhook(await change(updateRow('webhooks', id, { webhook_token: randomBytes(32).toString('hex') })))
}
