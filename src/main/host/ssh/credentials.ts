/** The part of the store for encrypted secrets that is used here. */
interface SecretsStore {
  hasSecret(key: string): boolean
  getSecret(key: string): Promise<string | null>
  /**
   * Split from `setEncryptedSecret`, so that the asynchronous part can be done before a
   * transaction and only the write falls inside it.
   */
  encryptSecret(secret: string): Promise<string>
  setEncryptedSecret(key: string, encrypted: string): void
  deleteSecret(key: string): void
}

type Kind = 'password' | 'passphrase'

/**
 * The password and the private key's passphrase of each saved connection. Neither is in a database row or ever sent to
 * the window.
 */
export class SshCredentialService {
  readonly #secrets: SecretsStore

  constructor(secrets: SecretsStore) {
    this.#secrets = secrets
  }

  hasPassword(connectionId: string): boolean {
    return this.#secrets.hasSecret(secretKey(connectionId, 'password'))
  }
  getPassword(connectionId: string): Promise<string | undefined> {
    return this.#get(connectionId, 'password')
  }
  getPassphrase(connectionId: string): Promise<string | undefined> {
    return this.#get(connectionId, 'passphrase')
  }
  /** Returns a function that stores the secrets synchronously, for use inside a transaction. */
  async encryptCredentials(
    connectionId: string,
    { password, passphrase }: { password?: string; passphrase?: string },
  ): Promise<() => void> {
    // A blank secret gets no store function, so the one stored before stays. With a password and
    // an empty passphrase, `stores` is one function and `undefined`.
    const stores = await Promise.all([
      password ? this.#encrypt(connectionId, 'password', password) : undefined,
      passphrase ? this.#encrypt(connectionId, 'passphrase', passphrase) : undefined,
    ])
    return () => stores.forEach(store => store?.())
  }

  async deleteAllCredentials(connectionId: string): Promise<void> {
    // Waits for both and drops their errors, so one secret that cannot be deleted stops neither
    // the other nor the caller.
    await Promise.allSettled([this.#delete(connectionId, 'password'), this.#delete(connectionId, 'passphrase')])
  }

  async #encrypt(connectionId: string, kind: Kind, secret: string): Promise<() => void> {
    const encrypted = await this.#secrets.encryptSecret(secret).catch(failing('store', connectionId, kind))
    return () => this.#secrets.setEncryptedSecret(secretKey(connectionId, kind), encrypted)
  }

  async #get(connectionId: string, kind: Kind): Promise<string | undefined> {
    const secret = await this.#secrets
      .getSecret(secretKey(connectionId, kind))
      .catch(failing('retrieve', connectionId, kind))
    // The store gives null for an absent secret; callers expect undefined.
    return secret ?? undefined
  }

  async #delete(connectionId: string, kind: Kind): Promise<void> {
    // `deleteSecret` is synchronous. The async wrapper turns what it throws into a rejection,
    // which `catch` can then handle.
    const remove = async () => this.#secrets.deleteSecret(secretKey(connectionId, kind))
    await remove().catch(failing('delete', connectionId, kind))
  }
}

/**
 * The same key serves storing, reading and deleting, for example `ssh:box:password`. With another
 * format, secrets stored earlier would no longer be found.
 */
function secretKey(connectionId: string, kind: Kind): string {
  return `ssh:${connectionId}:${kind}`
}

function failing(verb: string, connectionId: string, kind: Kind) {
  // Returns `never`, so that the awaited value keeps its type after `catch`.
  return (cause: Error): never => {
    throw new Error(`Failed to ${verb} ${kind} for connection ${connectionId}: ${cause.message}`, { cause })
  }
}
