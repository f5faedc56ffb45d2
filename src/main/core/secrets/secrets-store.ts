import type { SecureStorage } from '../../../shell/index.ts'
import { db, first, run } from '../db/index.ts'

/** Tokens and passwords by name. None is ever stored in the clear: without secure storage none can be stored. */
export class EncryptedAppSecretsStore {
  readonly #storage: SecureStorage

  constructor(storage: SecureStorage) {
    this.#storage = storage
  }

  hasSecret(key: string): boolean {
    return first(db.selectFrom('app_secrets').select('key').where('key', '=', key)) !== undefined
  }

  async getSecret(key: string): Promise<string | null> {
    const row = first(db.selectFrom('app_secrets').select('secret').where('key', '=', key))
    if (!row?.secret) return null
    await this.#assertSecureStorageAvailable()
    return this.#storage.decrypt(row.secret)
  }

  async setSecret(key: string, secret: string): Promise<void> {
    this.setEncryptedSecret(key, await this.encryptSecret(secret))
  }

  /** Encrypts a secret for `setEncryptedSecret`, which can then store it in the same transaction as other rows. */
  async encryptSecret(secret: string): Promise<string> {
    await this.#assertSecureStorageAvailable()
    return this.#storage.encrypt(secret)
  }

  setEncryptedSecret(key: string, encryptedSecret: string): void {
    run(
      db
        .insertInto('app_secrets')
        .values({ key, secret: encryptedSecret })
        .onConflict(row => row.column('key').doUpdateSet({ secret: encryptedSecret })),
    )
  }

  deleteSecret(key: string): void {
    run(db.deleteFrom('app_secrets').where('key', '=', key))
  }

  async #assertSecureStorageAvailable(): Promise<void> {
    if (await this.#storage.isAvailable()) return
    throw new Error('Secure secret storage is unavailable on this system.')
  }
}
