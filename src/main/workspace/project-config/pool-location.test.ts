import { expect, test } from 'vitest'

import { safePathSegment } from './pool-location.ts'

test.each([
  ['My App', 'My App'],
  ['a/b', 'b'],
  ['C:\\work\\app\\', 'app'],
  ['x:y', 'x-y'],
  ['con.txt', 'con.txt'],
  ['CON', 'id'],
  ['lpt1', 'id'],
  ['..', 'id'],
  ['Acme Inc.', 'Acme Inc'],
  ['  ', 'id'],
])('the project %j has the folder %s', (name, folder) => expect(safePathSegment(name, 'id')).toBe(folder))
