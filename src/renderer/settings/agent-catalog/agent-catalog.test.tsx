import { cleanup, render, screen } from '@testing-library/react'
import { afterEach, expect, test } from 'vitest'

import { LISTED_AGENT_IDS } from '#shared/agent-catalog/index.ts'

import { agentConfig, AgentLogo } from './index.ts'

afterEach(cleanup)

test('every agent has a name and a logo', () => {
  expect(Object.keys(agentConfig)).toEqual(LISTED_AGENT_IDS)
  expect(Object.values(agentConfig).filter(({ name, alt, logo }) => !name || !alt || !logo)).toEqual([])
})

test('an SVG logo is recognised by its text', () => {
  render(<AgentLogo logo={'\n  <svg><path fill="red"/></svg>'} alt="Drawn" />)
  render(<AgentLogo logo="data:image/png,x" alt="Photographed" />)
  expect(screen.getByRole('img', { name: 'Drawn' }).querySelector('path')).not.toBeNull()
  expect(screen.getByRole('img', { name: 'Photographed' }).tagName).toBe('IMG')
})
