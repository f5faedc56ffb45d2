/*
 * Tests how agents are grouped for the selector, and what its closed field shows. The first test
 * calls the grouping directly; the second puts a status into the shared dependency store and
 * renders the component.
 */
import { cleanup, render, screen } from '@testing-library/react'
import { runInAction } from 'mobx'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import type { DependencyState } from '#shared/dependencies.ts'

import { dependencies } from '../../core/dependencies/index.ts'
import { buildAgentGroups } from './agent-availability.ts'
import { AgentSelector } from './index.ts'

const state = (id: string, status: DependencyState['status']): DependencyState => ({
  id,
  category: 'agent',
  status,
  version: null,
  path: null,
  checkedAt: 0,
})

// The global is stubbed before the tests because rendering can reach it. Calls resolve to an empty
// object, and subscribing returns a function that does nothing.
beforeEach(() => vi.stubGlobal('tolvan', { invoke: () => Promise.resolve({}), eventOn: () => () => {} }))
afterEach(cleanup)

/**
 * Unmounts before returning, so that several calls in one test don't leave more than one "Agent"
 * field on the page.
 */
function shownFor(value?: string) {
  const { unmount } = render(<AgentSelector value={value} onChange={() => {}} />)
  const text = screen.getByRole('combobox', { name: 'Agent' }).textContent
  unmount()
  return text
}

test('the selected agent counts as installed until the list has loaded', () => {
  // `git` is passed as installed but expected in neither group's result, since it is not an agent.
  const [installed, missing] = buildAgentGroups(['gemini', 'git'], ['claude'])
  expect(installed?.items.map(({ value, disabled }) => [value, disabled])).toEqual([
    ['claude', false],
    ['gemini', false],
  ])
  expect([missing?.items.length, missing?.items.every(({ disabled }) => disabled)]).toEqual([25, true])
  expect(buildAgentGroups([]).map(({ label }) => label)).toEqual(['Not installed'])
})

test('the selected agent is shown even if it is not installed, but not if it is unknown', () => {
  // The store is MobX state, so it is changed inside an action.
  runInAction(() => dependencies.local.setValue({ claude: state('claude', 'missing') }))
  expect([shownFor('claude'), shownFor('no-such-agent'), shownFor()]).toEqual([
    'Claude Code',
    'No agent installed',
    'No agent installed',
  ])
})
