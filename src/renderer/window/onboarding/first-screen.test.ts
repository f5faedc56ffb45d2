import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'

import type { AccountSession } from '#shared/account.ts'

import { connectMainProcess } from '../../core/rpc/testing.ts'
import { account } from '../../settings/account/index.ts'
import { FirstScreen } from './first-screen.ts'

const NOBODY: AccountSession = { user: null, isSignedIn: false, hasAccount: false, onboardingCompleted: false }
const ADA: AccountSession = {
  user: { userId: 'ada', username: 'ada', avatarUrl: '', email: '' },
  isSignedIn: true,
  hasAccount: true,
  onboardingCompleted: false,
}
const OLD_KEY = 'tolvan:has-seen-onboarding:v1'
const ADAS_KEY = `${OLD_KEY}:ada`

interface Start {
  keys?: string[]
  hasOlderData?: boolean
}

const stored = () => Object.keys(localStorage).filter(key => localStorage.getItem(key) === 'true')

beforeEach(() => localStorage.clear())
afterEach(() => vi.unstubAllGlobals())

async function open(session: AccountSession, { keys = [], hasOlderData = false }: Start = {}) {
  for (const key of keys) localStorage.setItem(key, 'true')
  const main = connectMainProcess({
    'account.getSession': () => session,
    'legacyPort.checkStatus': () => ({
      hasLegacyDb: hasOlderData,
      hasBetaDb: false,
      hasImportSources: hasOlderData,
      portStatus: null,
      hasExistingData: false,
    }),
  })
  await account.signIn.session.load()
  const screen = new FirstScreen()
  onTestFinished(await screen.start())
  const become = async (next: AccountSession) => {
    main.answers['account.getSession'] = () => next
    await account.signIn.session.load()
  }
  const shown = () => (screen.view === 'onboarding' ? screen.steps.join(' ') : screen.view)
  return { main, screen, become, shown }
}

const ALL = 'sign-in welcome questionnaire work-mode integrations'
const WITHOUT_SIGN_IN = 'welcome questionnaire work-mode integrations'

test.each([
  ['a new person', NOBODY, [], ALL, []],
  ['somebody who stopped after the sign-in', ADA, [], WITHOUT_SIGN_IN, []],
  ['somebody who has finished on another computer', { ...ADA, onboardingCompleted: true }, [], 'workspace', [ADAS_KEY]],
  ['somebody who has finished here', ADA, [ADAS_KEY], 'workspace', [ADAS_KEY]],
  ['somebody who has finished in an older version', ADA, [OLD_KEY], 'workspace', [ADAS_KEY]],
  ['a signed-out person of an older version', NOBODY, [OLD_KEY], ALL, [OLD_KEY]],
  ['somebody whose session has expired', { ...NOBODY, onboardingCompleted: true }, [ADAS_KEY], ALL, [ADAS_KEY]],
  ['somebody after another person', ADA, [`${OLD_KEY}:eve`], WITHOUT_SIGN_IN, [`${OLD_KEY}:eve`]],
])('%s', async (_, session, keys, shown, keptKeys) => {
  const first = await open(session, { keys })
  expect(first.shown()).toBe(shown)
  // Every start would wait for it.
  expect(first.main.asked('legacyPort.checkStatus')).toHaveLength(shown === 'workspace' ? 0 : 1)
  expect(stored()).toEqual(keptKeys)
})

test('who comes from an older version can import its data at the end', async () => {
  const { shown } = await open(ADA, { hasOlderData: true })
  expect(shown()).toBe(`${WITHOUT_SIGN_IN} import`)
})

test('who signs in and turns out to have finished goes to the workspace, all others keep their steps', async () => {
  const { become, shown } = await open(NOBODY)
  await become(ADA)
  expect(shown()).toBe(ALL)
  await become({ ...ADA, onboardingCompleted: true })
  expect(shown()).toBe('workspace')
  await become(NOBODY)
  expect(shown()).toBe('workspace')
})

test('a finished onboarding is noted before the service hears of it, and then greets the person', async () => {
  const { main, screen, become, shown } = await open(ADA)
  screen.openWorkspace()
  expect(shown()).toBe(WITHOUT_SIGN_IN)
  screen.finish()
  expect([shown(), stored(), main.asked('account.completeOnboarding')]).toEqual(['welcome', [ADAS_KEY], [[]]])
  await become({ ...ADA, onboardingCompleted: true })
  expect(shown()).toBe('welcome')
  screen.openWorkspace()
  expect(shown()).toBe('workspace')
})
