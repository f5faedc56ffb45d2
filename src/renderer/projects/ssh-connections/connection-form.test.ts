import { expect, test } from 'vitest'

import { findErrors, type ConnectionValues } from './connection-form.ts'

const VALUES: ConnectionValues = {
  name: 'Box',
  host: '[::1]',
  port: 22,
  username: 'ada',
  authType: 'password',
  password: 'secret',
  privateKeyPath: '',
  passphrase: '',
}

test.each([
  [{}, []],
  [{ host: 'my host' }, ['Invalid hostname or IP address']],
  [{ host: 'ada@host' }, ['Invalid hostname or IP address']],
  [{ port: 0 }, ['Port must be at least 1']],
  [{ port: 70_000 }, ['Port must be at most 65535']],
  [{ password: '' }, ['Password is required']],
  [{ authType: 'key' }, ['Private key path is required']],
  [{ name: '', authType: 'agent', password: '' }, ['Name is required']],
] as const)('a connection with %o is not saved as it is', (change, messages) => {
  const errors = findErrors({ ...VALUES, ...change }, false)
  expect(Object.values(errors).flatMap(list => list.map(({ message }) => message))).toEqual(messages)
})

test('a saved connection keeps its password if none is typed', () => {
  expect(findErrors({ ...VALUES, password: '' }, true)).toEqual({})
})
