import { expect, test } from 'vitest'

import {
  AGENT_PROVIDER_IDS,
  AGENT_PROVIDERS,
  getProvider,
  isValidProviderId,
  listDetectableProviders,
  providerConfigDefaults,
} from './index.ts'

test('every id has exactly one record, and every agent can be detected', () => {
  expect(AGENT_PROVIDERS.map(provider => provider.id).toSorted()).toEqual([...AGENT_PROVIDER_IDS].toSorted())
  expect(listDetectableProviders()).toEqual(AGENT_PROVIDERS)
})

test('only known ids are valid', () => {
  expect(isValidProviderId('letta')).toBe(true)
  for (const value of ['', 'Claude', 'toString', 3, undefined]) expect(isValidProviderId(value)).toBe(false)
  expect(getProvider('toString')).toBeUndefined()
})

test('the launch options are the fields that a record sets, even an empty prompt flag', () => {
  expect(providerConfigDefaults.droid).toEqual({
    cli: 'droid',
    initialPromptFlag: '',
    sessionIdFlag: '--session-id',
    sessionIdOnResumeOnly: true,
  })
  expect(providerConfigDefaults.rovo).toEqual({ autoApproveFlag: '--yolo' })
})
