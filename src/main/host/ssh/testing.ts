import { readFile } from 'node:fs/promises'
import { join } from 'node:path'

import { SshClientProxy } from './client-proxy.ts'
import { connectSsh } from './connect.ts'
import { SshCredentialService } from './credentials.ts'

type TestHost = { host: string; port: number; username: string; keyFile: string; folder: string }

/** For tests of what works on a host: a handle that loses its connection as a pooled one does, but stays lost. */
export async function connectTestHost(sshd: TestHost, proxy = new SshClientProxy()): Promise<SshClientProxy> {
  const { host, port, username, folder } = sshd
  const options = { host, port, username, privateKey: await readFile(sshd.keyFile) }
  const knownHostsFile = join(folder, 'known_hosts')
  const client = await connectSsh(options, { knownHostsFile, onClose: () => proxy.invalidate() })
  // A busy machine takes its time for as many commands as one connection may run.
  proxy.update(client, () => connectSsh(options, { knownHostsFile }))
  return proxy
}

export function memoryCredentials(): SshCredentialService {
  const secrets = new Map<string, string>()
  return new SshCredentialService({
    getSecret: async key => secrets.get(key) ?? null,
    encryptSecret: async secret => secret,
    setEncryptedSecret: (key, secret) => void secrets.set(key, secret),
    deleteSecret: key => void secrets.delete(key),
  })
}
