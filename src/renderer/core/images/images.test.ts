import { expect, test } from 'vitest'

import { AGENT_PROVIDERS } from '#shared/agent-catalog/index.ts'

import { getIconMarkup, getIconUrl } from './index.ts'

test('every agent has a picture', () => {
  expect(AGENT_PROVIDERS.filter(agent => !getIconUrl(agent.icon)).map(agent => agent.id)).toEqual([])
})

test('names are matched exactly', () => {
  expect(getIconUrl('github.svg')).toBeUndefined()
  expect(getIconUrl('toString')).toBeUndefined()
  expect(getIconUrl('Github.svg')).not.toBe(getIconUrl('github.png'))
})

test('outline pictures stay outlines when they are drawn in the text colour', () => {
  // Screens set every `fill` and `stroke` to the text colour, which must not fill an outline.
  expect(getIconMarkup('openai.svg')).not.toMatch(/\bfill="none"/)
})
