import { expect, test } from 'vitest'

import { normalizeSignal } from './signals.ts'

test.each([
  [15, 'SIGTERM'],
  [0, undefined],
  [16, undefined],
  [29, undefined],
  ['KILL', 'SIGKILL'],
  ['SIGKILL', 'SIGKILL'],
  ['kill', undefined],
  ['WEIRD', undefined],
  [undefined, undefined],
])('signal %s is %s', (raw, name) => expect(normalizeSignal(raw)).toBe(name))
