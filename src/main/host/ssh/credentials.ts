/** What is needed of the store that keeps secrets encrypted. */
interface SecretsStore {
  getSecret(key: string): Promise<string | null>
  setSecret(key: string, secret: string): Promise<void>
  deleteSecret(key: string): void | Promise<void>
}

type Kind = 'password' | 'passphrase'

/** The password and the private key's passphrase of each saved connection. No row and no answer ever holds them. */
export class SshCredentialService {
  readonly #secrets: SecretsStore

  constructor(secrets: SecretsStore) {
    this.#secrets = secrets
  }

  passwordSecretKey(connectionId: string): string {
    return secretKey(connectionId, 'password')
  }
  storePassword(connectionId: string, password: string): Promise<void> {
    return this.#store(connectionId, 'password', password)
  }
  getPassword(connectionId: string): Promise<string | undefined> {
    return this.#get(connectionId, 'password')
  }
  deletePassword(connectionId: string): Promise<void> {
    return this.#delete(connectionId, 'password')
  }
  hasPassword(connectionId: string): Promise<boolean> {
    return this.#has(connectionId, 'password')
  }

  passphraseSecretKey(connectionId: string): string {
    return secretKey(connectionId, 'passphrase')
  }
  storePassphrase(connectionId: string, passphrase: string): Promise<void> {
    return this.#store(connectionId, 'passphrase', passphrase)
  }
  getPassphrase(connectionId: string): Promise<string | undefined> {
    return this.#get(connectionId, 'passphrase')
  }
  deletePassphrase(connectionId: string): Promise<void> {
    return this.#delete(connectionId, 'passphrase')
  }
  hasPassphrase(connectionId: string): Promise<boolean> {
    return this.#has(connectionId, 'passphrase')
  }

  async storeCredentials(connectionId: string, given: { password?: string; passphrase?: string }): Promise<void> {
    await Promise.all([
      given.password ? this.storePassword(connectionId, given.password) : undefined,
      given.passphrase ? this.storePassphrase(connectionId, given.passphrase) : undefined,
    ])
  }

  async deleteAllCredentials(connectionId: string): Promise<void> {
    await Promise.allSettled([this.deletePassword(connectionId), this.deletePassphrase(connectionId)])
  }

  async #store(connectionId: string, kind: Kind, secret: string): Promise<void> {
    await this.#secrets.setSecret(secretKey(connectionId, kind), secret).catch(failing('store', connectionId, kind))
  }

  async #get(connectionId: string, kind: Kind): Promise<string | undefined> {
    const secret = await this.#secrets
      .getSecret(secretKey(connectionId, kind))
      .catch(failing('retrieve', connectionId, kind))
    return secret ?? undefined
  }

  async #delete(connectionId: string, kind: Kind): Promise<void> {
    const remove = async () => this.#secrets.deleteSecret(secretKey(connectionId, kind))
    await remove().catch(failing('delete', connectionId, kind))
  }

  async #has(connectionId: string, kind: Kind): Promise<boolean> {
    return this.#get(connectionId, kind).then(
      secret => secret !== undefined,
      () => false,
    )
  }
}

function secretKey(connectionId: string, kind: Kind): string {
  return `ssh:${connectionId}:${kind}`
}

function failing(verb: string, connectionId: string, kind: Kind) {
  return (cause: Error): never => {
    throw new Error(`Failed to ${verb} ${kind} for connection ${connectionId}: ${cause.message}`, { cause })
  }
}
