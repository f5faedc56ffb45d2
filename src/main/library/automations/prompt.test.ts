import { expect, test } from 'vitest'

import { buildPrompt } from './prompt.ts'
import type { AutomationRow } from './rows.ts'

const promptFor = (json: string) =>
  buildPrompt({ prompt: 'P', include_payload_body: true } as AutomationRow, { body: JSON.parse(json), headers: {} })

test('a large or deeply nested text that was posted makes no prompt many times its size', () => {
  expect(promptFor('{"text":"[[[[","list":[1]}')).toContain('{\n  "text": "[[[[",\n  "list": [\n    1\n  ]\n}')
  const nested = (depth: number, values: string) => '['.repeat(depth) + values + ']'.repeat(depth)
  const deep = nested(2000, Array.from({ length: 40_000 }, () => 1).join())
  expect(promptFor(deep)).toContain(deep)
  const long = nested(1000, Array.from({ length: 2e6 }, () => 1).join())
  const prompt = promptFor(long)
  expect(prompt).toContain(`\n\`\`\`\n(Only the first 1000000 of ${long.length} characters are shown.)`)
  expect(prompt.length).toBeLessThan(1_001_000)
})
