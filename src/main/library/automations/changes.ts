import { randomUUID } from 'node:crypto'

import { tolvanAccountService as account } from '../../core/account/index.ts'
import { makeChange } from '../../core/http/index.ts'

/** Changes of rows in the account. If an answer gets lost, they find out whether the service has made the change. */

const SERVICE = 'The account service'

/** What the person has changed and the service has not answered yet. */
const unanswered = new Set<Promise<unknown>>()

export async function change<T>(request: Promise<T>): Promise<T> {
  unanswered.add(request)
  return request.finally(() => unanswered.delete(request))
}

/** Lists wait for this, since a window that was loaded again would show the old state for a minute. */
export const settleChanges = () => Promise.allSettled(unanswered)

/** Adds a row and returns it. */
export async function insertRow<Row extends object>(table: string, values: object): Promise<Row> {
  const row = { id: randomUUID(), ...values }
  return makeChange(
    SERVICE,
    async () => {
      const { data } = await account.ask(client => client.from(table).insert(row).select().single().throwOnError())
      return data as Row
    },
    () => findRow(table, { id: row.id }),
  )
}

/** Changes a row and returns it. It is known by the moment of the change. */
export async function updateRow<Row extends object>(table: string, id: string, values: object): Promise<Row> {
  const changes = { updated_at: new Date().toISOString(), ...values }
  return makeChange(
    SERVICE,
    async () => {
      const { data } = await account.ask(client =>
        client.from(table).update(changes).eq('id', id).select().single().throwOnError(),
      )
      return data as Row
    },
    () => findRow(table, { id, updated_at: changes.updated_at }),
  )
}

export async function deleteRow(table: string, id: string): Promise<void> {
  await makeChange(
    SERVICE,
    async () => account.ask(client => client.from(table).delete().eq('id', id).throwOnError()),
    async () => ((await findRow(table, { id })) ? undefined : {}),
  )
}

export async function findRow<Row extends object>(
  table: string,
  key: Record<string, string>,
): Promise<Row | undefined> {
  const { data } = await account.ask(client => client.from(table).select().match(key).maybeSingle().throwOnError())
  return (data as Row | null) ?? undefined
}
