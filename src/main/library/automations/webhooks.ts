import { randomBytes } from 'node:crypto'

import type { Webhook } from '#shared/automations.ts'

import { tolvanAccountService as account } from '../../core/account/index.ts'
import { toWebhook, type WebhookRow } from './rows.ts'

export async function listWebhooks(): Promise<Webhook[]> {
  const { data } = await account.ask(client =>
    client.from('webhooks').select().order('created_at', { ascending: false }).throwOnError(),
  )
  return (data as WebhookRow[]).map(toWebhook)
}

export async function createWebhook({ name }: { name: string }): Promise<Webhook> {
  const row = { user_id: await account.getAuthenticatedUserId(), name }
  const { data } = await account.ask(client => client.from('webhooks').insert(row).select().single().throwOnError())
  return toWebhook(data as WebhookRow)
}

export async function deleteWebhook(id: string): Promise<void> {
  await account.ask(client => client.from('webhooks').delete().eq('id', id).throwOnError())
}

/** Gives the webhook a new address. The former one stops working at once. */
export async function regenerateWebhookToken(id: string): Promise<Webhook> {
  const changes = { webhook_token: randomBytes(32).toString('hex'), updated_at: new Date().toISOString() }
  const { data } = await account.ask(client =>
    client.from('webhooks').update(changes).eq('id', id).select().single().throwOnError(),
  )
  return toWebhook(data as WebhookRow)
}
