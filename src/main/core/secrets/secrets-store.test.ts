import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { createSecureStorage } from '../../../shell/index.ts'
import { closeDatabase, initializeDatabase } from '../db/index.ts'
import { MIGRATIONS } from '../db/testing.ts'
import { EncryptedAppSecretsStore } from './secrets-store.ts'

let folder: string
let logged: string
const open = () => initializeDatabase({ userDataPath: folder, migrationsPath: MIGRATIONS })
const makeStore = () =>
  new EncryptedAppSecretsStore(createSecureStorage((...args) => void (logged += args.map(String).join(' '))))

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tolvan-secrets-'))
  logged = ''
  vi.stubEnv('TOLVAN_KEY_FILE', join(folder, 'key'))
  open()
})
afterEach(() => {
  closeDatabase()
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

test('a secret is found again after a restart, and is nowhere in the clear', async () => {
  const secret = 'ghp_correct-horse-battery-staple'
  const secrets = makeStore()
  await secrets.setSecret('token', 'an older one')
  await secrets.setSecret('token', secret)
  const onDisk = () => readdirSync(folder).map(name => readFileSync(join(folder, name)))
  const forms = [secret, Buffer.from(secret).toString('base64')]
  for (const text of [...onDisk(), logged]) for (const form of forms) expect(text.includes(form)).toBe(false)

  open()
  expect(await makeStore().getSecret('token')).toBe(secret)
  secrets.deleteSecret('token')
  expect(await secrets.getSecret('token')).toBeNull()
})

test('without secure storage nothing is stored, and absent secrets are still read and deleted', async () => {
  await makeStore().setSecret('old', 'x')
  vi.stubEnv('TOLVAN_KEY_FILE', join(folder, 'missing', 'key'))
  const secrets = makeStore()
  const message = 'Secure secret storage is unavailable on this system.'
  await expect(secrets.setSecret('ssh:1:password', 'x')).rejects.toThrow(message)
  await expect(secrets.getSecret('old')).rejects.toThrow(message)
  expect(await secrets.getSecret('ssh:1:password')).toBeNull()
  secrets.deleteSecret('ssh:1:password')
})
