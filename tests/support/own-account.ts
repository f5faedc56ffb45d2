import { vi } from 'vitest'

import { setAuthServer, tolvanAccountService as account } from '../../src/main/core/account/index.ts'
import { shell } from '../../src/main/core/shell/index.ts'
import { type Accounts, signInAt, startAccounts } from './accounts.ts'

/** Signs this process in to an account of a new service. Stub `TOLVAN_KEY_FILE` before. */
export async function startAccount(): Promise<Accounts> {
  const accounts = await startAccounts()
  await signIn(accounts.url, accounts.key)
  return {
    ...accounts,
    async close() {
      account.signOut()
      await accounts.close()
    },
  }
}

/** Signs in at this address of the service, such as the one with the channels. */
export async function signIn(baseUrl: string, anonKey: string): Promise<void> {
  account.signOut()
  setAuthServer({ baseUrl, anonKey })
  const opening = vi.spyOn(shell, 'openExternal').mockImplementation(address => signInAt(address))
  await account.signIn()
  opening.mockRestore()
}
