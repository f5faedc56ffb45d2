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

test('a picture drawn in the colour of the text stays a drawing', () => {
  // Screens put the text's colour into every `fill` and `stroke`; an outline must not fill up from that.
  expect(getIconMarkup('openai.svg')).not.toMatch(/\bfill="none"/)
})
