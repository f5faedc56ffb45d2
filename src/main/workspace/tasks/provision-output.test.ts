import { expect, test } from 'vitest'

import { parseProvisionOutput } from './provision-output.ts'

test('a machine needs an id and a host, and nothing else may be printed', () => {
  expect(parseProvisionOutput(' {"id": "", "host": " box ", "zone": 1}\n')).toEqual({
    success: true,
    data: { id: '', host: 'box' },
  })
  for (const [output, message] of [
    ['\n', 'Provisioner returned empty output'],
    ['Creating…\n{"id": "7", "host": "box"}', 'Could not parse provisioner output as JSON: Creating…\n{"id"'],
    ['{"id": "7", "host": " "}', 'Provisioner output must contain a non-empty "host" field'],
    ['{"id": "7", "host": "box", "port": null}', 'port'],
    ['{"host": "box"}', 'id'],
  ]) {
    expect(parseProvisionOutput(output!), output).toMatchObject({
      error: { type: 'parse-error', message: expect.stringContaining(message!) },
    })
  }
})

test.each([
  'Creating…\n{"id": "7", "host": "box", "password": "s3cret"}',
  "{'host': 'box', 'password': 's3cret'}",
  'PASSWORD=s3cret\n{}',
  '{"host": "box", "password": 5, "password": "s3cret"',
])('no failure shows a password: %s', output => {
  expect(JSON.stringify(parseProvisionOutput(output))).not.toContain('s3cret')
})
