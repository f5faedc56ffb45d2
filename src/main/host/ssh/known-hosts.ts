import { createHmac } from 'node:crypto'
import { mkdir, open, readFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'

import { log } from '../../core/log/index.ts'
import { SshConnectionError } from './errors.ts'

/** All algorithms that the client supports, in its own order. */
const HOST_KEY_ALGORITHMS = [
  'ssh-ed25519',
  'ecdsa-sha2-nistp256',
  'ecdsa-sha2-nistp384',
  'ecdsa-sha2-nistp521',
  'rsa-sha2-512',
  'rsa-sha2-256',
  'ssh-rsa',
] as const

interface ListedKey {
  /** Such as "ssh-ed25519". */
  type: string
  key: string
  revoked: boolean
}

/** What the person's `known_hosts` says about one host. */
export class KnownHost {
  readonly #file: string
  readonly #name: string
  readonly #keys: ListedKey[]

  private constructor(file: string, name: string, keys: ListedKey[]) {
    this.#file = file
    this.#name = name
    this.#keys = keys
  }

  static async read(host: string, port: number, file = join(homedir(), '.ssh', 'known_hosts')): Promise<KnownHost> {
    const name = (port === 22 ? host : `[${host}]:${port}`).toLowerCase()
    const text = await readFile(file, 'utf8').catch((error: NodeJS.ErrnoException) => {
      // OpenSSH then treats all hosts as new. The cause is mostly a file that "sudo ssh" has created.
      if (error.code !== 'ENOENT') log.warn('KnownHost: the known hosts could not be read', { error: error.message })
      return ''
    })
    return new KnownHost(file, name, listedKeys(text, name))
  }

  /** The kinds of keys to ask the host for: the listed ones first, as a host shows only one of its keys. */
  get algorithms(): (typeof HOST_KEY_ALGORITHMS)[number][] {
    const isListed = (algorithm: string) =>
      this.#keys.some(({ type, revoked }) => !revoked && type === algorithm.replace(/^rsa-sha2-.*/, 'ssh-rsa'))
    return [...HOST_KEY_ALGORITHMS.filter(isListed), ...HOST_KEY_ALGORITHMS.filter(name => !isListed(name))]
  }

  /** Stores the key of a host that is not listed yet. Throws when a listed host shows another key. */
  async verify(blob: Buffer): Promise<void> {
    const type = blob.subarray(4, 4 + blob.readUInt32BE()).toString()
    const key = blob.toString('base64')
    if (this.#keys.some(listed => listed.revoked && listed.key === key)) {
      throw new SshConnectionError(`The host key of ${this.#name} is marked as revoked in ${this.#file}.`)
    }
    const valid = this.#keys.filter(listed => !listed.revoked)
    if (valid.some(listed => listed.key === key)) return
    if (valid.length > 0) {
      throw new SshConnectionError(
        `The host key of ${this.#name} is not the one in ${this.#file}. Somebody may be listening in, or the host was ` +
          `set up anew. If you trust it, remove the old key with: ssh-keygen -R '${this.#name}'`,
      )
    }
    await this.#note(`${this.#name} ${type} ${key}\n`).catch((error: Error) => {
      // Some people have a read-only file. OpenSSH connects then too.
      log.warn('KnownHost: the key of a new host could not be noted', { host: this.#name, error: error.message })
    })
  }

  async #note(line: string): Promise<void> {
    await mkdir(dirname(this.#file), { recursive: true, mode: 0o700 })
    const file = await open(this.#file, 'a+', 0o600)
    try {
      const { size } = await file.stat()
      const { buffer } = await file.read(Buffer.alloc(1), 0, 1, Math.max(0, size - 1))
      await file.appendFile(size === 0 || buffer.toString() === '\n' ? line : `\n${line}`)
    } finally {
      await file.close()
    }
  }
}

function listedKeys(text: string, name: string): ListedKey[] {
  return text.split('\n').flatMap(line => {
    const words = line.trim().split(/\s+/)
    const marker = words[0]?.startsWith('@') ? words.shift() : undefined
    const [patterns, type, key] = words
    // The client cannot check certificates, so an authority's key says nothing about the host's own.
    if (!patterns || patterns.startsWith('#') || !type || !key || marker === '@cert-authority') return []
    return matches(patterns, name) ? [{ type, key, revoked: marker === '@revoked' }] : []
  })
}

function matches(patterns: string, name: string): boolean {
  const [, version, salt, hash] = patterns.split('|')
  if (version === '1' && salt && hash) {
    return createHmac('sha1', Buffer.from(salt, 'base64')).update(name).digest('base64') === hash
  }
  const fits = patterns
    .toLowerCase()
    .split(',')
    .filter(pattern => matchesWildcard(pattern.replace(/^!/, ''), name))
  return fits.length > 0 && !fits.some(pattern => pattern.startsWith('!'))
}

function matchesWildcard(pattern: string, name: string): boolean {
  const literal = pattern.replace(/[.+^${}()|[\]\\]/g, '\\$&')
  return new RegExp(`^${literal.replaceAll('*', '.*').replaceAll('?', '.')}$`).test(name)
}
