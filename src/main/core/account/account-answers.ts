import type { OnboardingAnswers, Qualification } from '#shared/account.ts'

import { tolvanAccountService as account } from './account-service.ts'
import { readProfile } from './profile.ts'

/** What people tell about themselves. It is stored in their account. */

function knownUser() {
  const profile = readProfile()
  if (!profile) throw new Error('Not authenticated')
  return profile
}

async function writeProfile(userId: string, values: object): Promise<void> {
  await account.ask(client => client.from('profiles').update(values).eq('id', userId).throwOnError())
}

/** Does nothing without an account, because the choice is also a setting of this computer. */
export async function updateWorkMode(mode: string): Promise<void> {
  const profile = readProfile()
  if (profile) await writeProfile(profile.userId, { work_mode: mode })
}

export async function saveOnboardingAnswers({ role, useCase }: OnboardingAnswers): Promise<void> {
  await writeProfile(knownUser().userId, { role, use_case: useCase })
}

export async function saveQualification(answers: Qualification): Promise<void> {
  await writeProfile(knownUser().userId, {
    contact_email: answers.contactEmail,
    what_building: answers.whatBuilding,
    uses_agents: answers.workContext,
    agent_use_case: answers.firstGoal,
  })
}

/** A message to the maker, together with the earlier answers. */
export async function saveLead(message: string): Promise<void> {
  const { userId, email } = knownUser()
  const known = { phone: null, what_building: null, uses_agents: null, agent_use_case: null }
  await account.ask(async client => {
    const { data } = await client.from('profiles').select(Object.keys(known).join(',')).eq('id', userId).maybeSingle()
    const lead = { ...known, ...(data as object | null), user_id: userId, email, message }
    await client.from('leads').insert(lead).throwOnError()
  })
}

export async function saveConsultingLead(message: string | null): Promise<void> {
  const { userId } = knownUser()
  await account.ask(client => client.from('consulting_leads').insert({ user_id: userId, message }).throwOnError())
}

export async function completeOnboarding(): Promise<void> {
  const profile = readProfile()
  if (!profile) return
  const completedAt = new Date().toISOString()
  await writeProfile(profile.userId, { onboarding_completed_at: completedAt })
  account.noteOnboarding(profile.userId, completedAt)
}
