/*
 * Checks which agent a dialog preselects and whether creating is blocked, using the pure function
 * without rendering a component.
 */
import { expect, test } from 'vitest'

import { resolveConversationProviderSelection } from './provider-selection.ts'

// The options of a case replace those of the base call below. In the second case "claude" is not
// among the installed agents, so the first one, "codex", takes its place. The last case changes
// nothing, so no agent is left.
test.each([
  ['nothing is known yet', { availabilityKnown: false }, ['claude', false]],
  ['the default one is missing', { installedProviderIds: ['codex', 'gemini'] }, ['codex', false]],
  ['a missing one was chosen', { installedProviderIds: ['codex'], providerOverride: 'gemini' }, ['gemini', true]],
  ['there is none', {}, [null, true]],
] as const)('the agent that a dialog begins with, when %s', (_, options, [providerId, createDisabled]) => {
  const selection = resolveConversationProviderSelection({
    defaultProviderId: 'claude',
    providerOverride: null,
    installedProviderIds: [],
    availabilityKnown: true,
    ...options,
  })
  expect(selection).toEqual({ providerId, createDisabled })
})
