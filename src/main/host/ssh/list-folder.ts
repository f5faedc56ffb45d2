import type { FileEntryWithStats, Stats } from 'ssh2'

import type { RemoteDirEntry, RemoteFolder } from '#shared/ssh.ts'

import type { SshClientProxy } from './client-proxy.ts'

/** One folder of a host, for choosing a project there: folders first, then by name. */
export async function listRemoteFolder(host: SshClientProxy, place: string): Promise<RemoteFolder> {
  const sftp = await host.getSftp().catch((error: Error) => {
    throw new Error(`SFTP error: ${error.message}`, { cause: error })
  })
  const path = /^~(\/|$)/.test(place) ? (await findHome(host)) + place.slice(1) : place
  const found = await new Promise<FileEntryWithStats[]>((resolve, reject) =>
    sftp.readdir(path, (error, list) =>
      error ? reject(new Error(`readdir error: ${error.message}`, { cause: error })) : resolve(list),
    ),
  )
  const isOther = (entry: RemoteDirEntry) => Number(entry.type !== 'directory')
  const entries = found
    .map(({ filename, attrs }) => ({
      path: `${path.replace(/\/$/, '')}/${filename}`,
      name: filename,
      type: typeOf(attrs),
      size: attrs.size ?? 0,
      modifiedAt: (attrs.mtime ?? 0) * 1000,
    }))
    .toSorted((a, b) => isOther(a) - isOther(b) || a.name.localeCompare(b.name))
  return { path: path.replace(/(?<=.)\/$/, ''), entries }
}

function typeOf(attrs: Stats): RemoteDirEntry['type'] {
  if (attrs.isDirectory()) return 'directory'
  return attrs.isSymbolicLink() ? 'symlink' : 'file'
}

async function findHome(host: SshClientProxy): Promise<string> {
  const { stdout } = await host.exec('printf %s "$HOME"')
  return stdout.replace(/\/$/, '')
}
