import { chmodSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { createSecureStorage } from './secure-storage.ts'

let folder: string
let keyFile: string
const warn = vi.fn<(message: string, error?: unknown) => void>()
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tolvan-key-'))
  keyFile = join(folder, 'key')
  vi.stubEnv('TOLVAN_KEY_FILE', keyFile)
  warn.mockReset()
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

test('a key file is created for its owner only, and is used again after a restart', async () => {
  const storage = createSecureStorage(warn)
  const [first, second] = [await storage.encrypt('pässword'), await storage.encrypt('pässword')]
  expect(first).not.toBe(second)
  expect(warn.mock.calls).toEqual([[expect.stringContaining(keyFile)]])
  if (process.platform !== 'win32') expect(statSync(keyFile).mode & 0o777).toBe(0o600)

  const restarted = createSecureStorage(warn)
  expect(await restarted.isAvailable()).toBe(true)
  expect(await restarted.decrypt(first)).toBe('pässword')
})

test('decryption fails for another key and for changed data', async () => {
  const storage = createSecureStorage(warn)
  const changed = Buffer.from(await storage.encrypt('x'), 'base64')
  changed.writeUInt8(changed.readUInt8(changed.length - 1) ^ 1, changed.length - 1)
  vi.stubEnv('TOLVAN_KEY_FILE', join(folder, 'other'))
  const foreign = await createSecureStorage(warn).encrypt('x')
  for (const encrypted of [foreign, changed.toString('base64'), '', 'AAAA']) {
    await expect(storage.decrypt(encrypted)).rejects.toThrow('entered again')
  }
})

test.skipIf(process.platform === 'win32')(
  'a key file that others can read, or that holds no key, is refused',
  async () => {
    const storage = createSecureStorage(warn)
    writeFileSync(keyFile, 'short', { mode: 0o600 })
    expect(await storage.isAvailable()).toBe(false)
    await expect(storage.encrypt('x')).rejects.toThrow('does not hold a key')

    rmSync(keyFile)
    await storage.encrypt('x')
    chmodSync(keyFile, 0o640)
    await expect(createSecureStorage(warn).encrypt('x')).rejects.toThrow('chmod 600')
  },
)

test.runIf(process.platform === 'linux')('without a keyring, encryption fails', async () => {
  vi.stubEnv('TOLVAN_KEY_FILE', ' ')
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', `unix:path=${join(folder, 'nothing')}`)
  const storage = createSecureStorage(warn)
  expect(await storage.isAvailable()).toBe(false)
  await expect(storage.encrypt('x')).rejects.toThrow()
})
