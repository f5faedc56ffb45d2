import { expect, test } from 'vitest'

import { stepZoom } from './use-zoom.ts'

test.each([
  [10, 0.1, 2],
  [60, 0.1, 5],
  [-9, 0.1, 0.1],
  [-10, 0.1, 0.1],
])('%i steps from 100 %% stay exact and within bounds', (steps, size, expected) => {
  let zoom = 1
  for (let n = 0; n < Math.abs(steps); n++) zoom = stepZoom(zoom, Math.sign(steps) * size, 0.1, 5)
  expect(zoom).toBe(expected)
})
