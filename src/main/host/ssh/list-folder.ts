import type { FileEntryWithStats, Stats } from 'ssh2'

import type { RemoteDirEntry } from '#shared/ssh.ts'

import type { SshClientProxy } from './client-proxy.ts'

/** One folder of a host, for choosing a project there: folders first, then by name. */
export async function listRemoteFolder(host: SshClientProxy, path: string): Promise<RemoteDirEntry[]> {
  const sftp = await host.getSftp().catch((error: Error) => {
    throw new Error(`SFTP error: ${error.message}`, { cause: error })
  })
  const entries = await new Promise<FileEntryWithStats[]>((resolve, reject) =>
    sftp.readdir(path, (error, list) =>
      error ? reject(new Error(`readdir error: ${error.message}`, { cause: error })) : resolve(list),
    ),
  )
  const isOther = (entry: RemoteDirEntry) => Number(entry.type !== 'directory')
  return entries
    .map(({ filename, attrs }) => ({
      path: `${path.replace(/\/$/, '')}/${filename}`,
      name: filename,
      type: typeOf(attrs),
      size: attrs.size ?? 0,
      modifiedAt: (attrs.mtime ?? 0) * 1000,
    }))
    .toSorted((a, b) => isOther(a) - isOther(b) || a.name.localeCompare(b.name))
}

function typeOf(attrs: Stats): RemoteDirEntry['type'] {
  if (attrs.isDirectory()) return 'directory'
  return attrs.isSymbolicLink() ? 'symlink' : 'file'
}
