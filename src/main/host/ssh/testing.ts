import { readFile } from 'node:fs/promises'
import { join } from 'node:path'

import { SshClientProxy } from './client-proxy.ts'
import { connectSsh } from './connect.ts'
import { SshCredentialService } from './credentials.ts'

type TestHost = { host: string; port: number; username: string; keyFile: string; folder: string }

/** For tests: a proxy like those of the connection manager, but without reconnects. */
export async function connectTestHost(sshd: TestHost, proxy = new SshClientProxy()): Promise<SshClientProxy> {
  const { host, port, username, folder } = sshd
  const options = { host, port, username, privateKey: await readFile(sshd.keyFile) }
  const knownHostsFile = join(folder, 'known_hosts')
  const client = await connectSsh(options, { knownHostsFile, onClose: () => proxy.invalidate() })
  // On a busy machine, tests may run more commands at once than one connection allows.
  proxy.update(client, () => connectSsh(options, { knownHostsFile }))
  return proxy
}

export function memoryCredentials(): SshCredentialService {
  const secrets = new Map<string, string>()
  return new SshCredentialService({
    hasSecret: key => secrets.has(key),
    getSecret: async key => secrets.get(key) ?? null,
    encryptSecret: async secret => secret,
    setEncryptedSecret: (key, secret) => void secrets.set(key, secret),
    deleteSecret: key => void secrets.delete(key),
  })
}
