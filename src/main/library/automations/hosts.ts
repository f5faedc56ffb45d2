import { createHash, randomBytes } from 'node:crypto'

import type { AutomationHost } from '#shared/automations.ts'

import { tolvanAccountService as account } from '../../core/account/index.ts'
import { deleteRow, insertRow } from './changes.ts'
import { type HostRow, toHost } from './rows.ts'

export async function listHosts(): Promise<AutomationHost[]> {
  const { data } = await account.ask(client =>
    client.from('hosts').select().order('created_at', { ascending: false }).throwOnError(),
  )
  return (data as HostRow[]).map(toHost)
}

/** Returns the host with its token. Only a hash of the token is stored, so nobody can read it again. */
export async function registerHost({
  name,
  sshConnectionId = null,
}: {
  name: string
  sshConnectionId?: string | null
}): Promise<{ host: AutomationHost; token: string }> {
  const token = `tolvan_host_${randomBytes(24).toString('hex')}`
  const row = {
    user_id: await account.getAuthenticatedUserId(),
    name,
    token_hash: createHash('sha256').update(token).digest('hex'),
    ssh_connection_id: sshConnectionId,
  }
  return { host: toHost(await insertRow('hosts', row)), token }
}

export const deleteHost = (id: string) => deleteRow('hosts', id)
