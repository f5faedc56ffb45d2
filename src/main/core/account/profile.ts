import type { AccountUser } from '#shared/account.ts'

import { KV } from '../kv/index.ts'

/** What this computer knows about the account, also without a connection and after a sign-out. */
export interface AccountProfile extends AccountUser {
  hasAccount: boolean
  /** When the service has last accepted the session. All times are in ISO 8601. */
  lastValidated: string
  onboardingCompletedAt?: string | null
  /** With what the person has signed in, such as "google". Earlier versions did not note it. */
  provider?: string
}

const notes = new KV<{ profile: AccountProfile }>('account')

export function readProfile(): AccountProfile | null {
  return notes.get('profile')
}

export function storeProfile(profile: AccountProfile): void {
  notes.set('profile', profile)
}

/** Does nothing if somebody else has signed in meanwhile. Returns whether the profile was changed. */
export function updateProfile(userId: string, change: Partial<AccountProfile>): boolean {
  const profile = readProfile()
  if (profile?.userId !== userId) return false
  storeProfile({ ...profile, ...change })
  return true
}
