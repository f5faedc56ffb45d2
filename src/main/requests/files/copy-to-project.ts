import { stat, symlink } from 'node:fs/promises'
import { basename, join } from 'node:path'

import { db, first } from '../../core/db/index.ts'
import { alreadyExists, isOnHost, LocalFileSystem, type IFileSystem } from '../../host/fs/index.ts'

/** The folder of a project on this machine. */
export function localProjectPath(projectId: string): string | undefined {
  const project = first(db.selectFrom('projects').select(['path', 'workspace_provider']).where('id', '=', projectId))
  return project?.workspace_provider === 'local' ? project.path : undefined
}

/** Copies or links files into a folder, under their real names. Stops at the first failure. */
export async function copyInto(folder: string, fs: IFileSystem, paths: string[], asSymlink: boolean): Promise<void> {
  // The paths belong to the host. This machine may have other files there.
  if (isOnHost(fs)) throw new Error('Files on an SSH host cannot be copied to another project')
  const target = new LocalFileSystem(folder)
  const sources = await Promise.all(paths.map(path => fs.realPath(path)))
  // Checked before anything is copied, so that a second try does not find files of the first.
  const names = sources.map(source => basename(source))
  for (const [index, name] of names.entries()) {
    if (names.indexOf(name) < index || (await target.exists(name))) throw alreadyExists(name)
  }
  for (const source of sources) {
    const name = basename(source)
    if (asSymlink) await link(source, join(folder, name))
    else await target.importLocalPath(source, name)
  }
}

async function link(source: string, path: string): Promise<void> {
  // Only a junction needs no special rights on Windows. Other systems ignore it.
  const type = (await stat(source)).isDirectory() ? 'junction' : 'file'
  await symlink(source, path, type).catch((error: NodeJS.ErrnoException) => {
    if (process.platform !== 'win32' || error.code !== 'EPERM') throw error
    throw new Error('Windows allows links to files only in its developer mode. Turn that on in its settings, or copy.')
  })
}
