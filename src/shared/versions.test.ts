/*
 * Checks the order of version pairs by the sign of the result.
 */
import { expect, test } from 'vitest'

import { compareVersions } from './versions.ts'

// `Math.sign` turns 22 - 24 = -2 into -1, and `toBe` accepts NaN for NaN.
test.each([
  ['v22.1', '24.0.0', -1],
  ['23.9.9', '24.0.0', -1],
  ['24.0.10', '24.0.9', 1],
  ['24.0.0.1', '24.0.0', 1],
  ['24', 'v24.0.0', 0],
  ['nightly', '24.0.0', Number.NaN],
])('version %s against %s', (a, b, order) => expect(Math.sign(compareVersions(a, b))).toBe(order))
