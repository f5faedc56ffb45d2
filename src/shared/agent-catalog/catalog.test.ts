import { expect, test } from 'vitest'

import {
  AGENT_PROVIDER_IDS,
  AGENT_PROVIDERS,
  getInstallCommand,
  getProvider,
  isValidProviderId,
  LISTED_AGENT_IDS,
  listDetectableProviders,
  providerConfigDefaults,
} from './index.ts'

test('people see the agents in three orders', () => {
  // Of the installed agents, the first of these is offered when the default one is missing.
  expect(AGENT_PROVIDER_IDS.join(' ')).toBe(
    'codex claude devin qwen droid gemini cursor copilot amp opencode hermes charm auggie goose kimi kilocode kiro ' +
      'rovo cline continue codebuff mistral jules junie pi letta autohand',
  )
  // Lists from which people choose an agent.
  expect(LISTED_AGENT_IDS.join(' ')).toBe(
    'claude codex devin cursor gemini mistral qwen droid pi autohand opencode hermes auggie goose kimi kilocode ' +
      'letta kiro cline continue codebuff jules junie amp copilot charm rovo',
  )
  // All other lists.
  expect(AGENT_PROVIDERS.map(({ id }) => id).join(' ')).toBe(
    'codex claude devin cursor gemini qwen droid amp opencode hermes copilot charm auggie goose kimi kilocode kiro ' +
      'rovo cline continue codebuff mistral jules junie pi letta autohand',
  )
  expect(listDetectableProviders()).toEqual(AGENT_PROVIDERS)
})

test('only known ids are valid', () => {
  expect(isValidProviderId('letta')).toBe(true)
  for (const value of ['', 'Claude', 'toString', 3, undefined]) expect(isValidProviderId(value)).toBe(false)
  expect(getProvider('toString')).toBeUndefined()
})

test('on Windows, no agent needs a shell that is missing there', () => {
  const onWindows = AGENT_PROVIDERS.map(agent => getInstallCommand(agent, 'win32')).filter(Boolean)
  expect(onWindows).toHaveLength(AGENT_PROVIDERS.length - 1)
  for (const command of onWindows) expect(command).not.toMatch(/\b(ba)?sh\b|\bcurl\b|\bsudo\b/)
  expect(getInstallCommand(getProvider('devin')!, 'darwin')).toMatch(/\| bash$/)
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
