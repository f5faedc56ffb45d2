import { log } from '../../core/log/index.ts'
import { whenRefused } from '../git/index.ts'
import type { Tools } from './file-lookup.ts'

export interface DamagedBranch {
  branch: string
  /** The commit to which it was put back. Undefined if none could be found. */
  commit?: string
}

/** A power cut damages the commits of the last seconds, and each try starts a program. */
const MAX_TRIES = 10

/**
 * Mends the branch that is checked out in a folder. A power cut can empty the branch's file, and git then shows all
 * files as new. It can also empty the commit, and git then shows no changes at all. Either way, git can neither commit nor
 * replace the branch. Returns undefined if the branch is not damaged.
 */
export async function mendBranch({ git, files, host }: Tools, folder: string): Promise<DamagedBranch | undefined> {
  const succeeds = (...command: string[]) => git(['-C', folder, ...command]).then(() => true, whenRefused(false))
  if (await succeeds('rev-parse', '--verify', '--quiet', 'HEAD^{commit}')) return undefined
  const { stdout } = await git(['-C', folder, 'rev-parse', '--git-common-dir', '--git-path', 'HEAD'])
  const [repository = '', head = ''] = stdout.split('\n').map(path => files.paths.resolve(folder, path))
  // Git itself does not tell the name of a damaged branch.
  const [checkedOut = ''] = await host.readLinesAbsolute(head)
  const branch = /^ref: refs\/heads\/(.+)/.exec(checkedOut)?.[1]
  if (branch === undefined) return undefined
  const file = files.paths.join(repository, 'refs/heads', branch)
  // Without any commit, a branch has no file.
  if ((await host.statAbsolute(file))?.type !== 'file') return undefined
  const [text = ''] = await host.readLinesAbsolute(file)
  // This is another name of a damaged branch.
  if (text.startsWith('ref:')) return undefined
  const [, start, rest] = /^([0-9a-f]{2})([0-9a-f]{38,})/.exec(text) ?? []
  const object = start && rest && files.paths.join(repository, 'objects', start, rest)
  // Somebody has just made the first commit, or git can read it again later, as from a drive that is missing now.
  if (object && (await host.statAbsolute(object))?.size !== 0) return undefined

  // Each line begins with the commits before and after a change.
  const history = await host.readLinesAbsolute(files.paths.join(repository, 'logs/refs/heads', branch))
  const commits = new Set(
    history.toReversed().flatMap(line => /^[0-9a-f]{40,} (?!0+ )([0-9a-f]{40,}) /.exec(line)?.[1] ?? []),
  )
  for (const commit of [...commits].slice(0, MAX_TRIES)) {
    if (!(await succeeds('ls-tree', '-r', '-d', commit))) continue
    await host.replaceAbsolute(file, `${commit}\n`)
    log.warn('WorktreeService: mended a damaged branch', { folder, branch, commit })
    return { branch, commit }
  }
  return { branch }
}
