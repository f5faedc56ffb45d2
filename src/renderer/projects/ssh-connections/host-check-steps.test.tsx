import { cleanup, render, screen } from '@testing-library/react'
import { afterEach, expect, test } from 'vitest'

import { HostCheckSteps } from './host-check-steps.tsx'
import type { HostCheck } from './host-check.ts'

afterEach(cleanup)

const TESTED = { success: true as const, latency: 1, debugLogs: [] }

test.each([
  ['Node.js is missing', 'missing', 'ok', undefined, false, true],
  ['Node.js is missing and the agent needs it', 'missing', 'ok', 'waiting', true, true],
  ['git is missing', 'ok', 'missing', undefined, true, false],
  ['nothing is missing', 'ok', 'ok', undefined, false, false],
] as const)('when %s, only what is needed is asked for', (_, node, git, agent, isSetupRequired, isNodeOffered) => {
  const check: HostCheck = { test: TESTED, dependencies: { node: { status: node }, git: { status: git } }, agent }
  render(<HostCheckSteps check={check} onPrepare={() => {}} onInstallAgent={() => {}} />)
  expect(screen.queryByText('VPS setup required') !== null).toBe(isSetupRequired)
  expect(screen.queryByRole('button', { name: 'Prepare VPS' }) !== null).toBe(isNodeOffered)
})

test('a host without git still lacks it after its preparation', () => {
  const dependencies = { node: { status: 'missing' }, git: { status: 'missing' } } as const
  const check: HostCheck = { test: TESTED, dependencies, preparation: { success: true, output: '' } }
  render(<HostCheckSteps check={check} onPrepare={() => {}} onInstallAgent={() => {}} />)
  screen.getByText(/^Git not found — please install git manually, then test again/)
})
