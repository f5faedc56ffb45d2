import nodePath from 'node:path'

import { errorMessage } from '#shared/error-message.ts'

import { log } from '../../core/log/index.ts'
import { openFolder, type WorkspaceType } from '../workspaces/index.ts'

/** A folder that was moved, with everything in it. */
export interface Move {
  from: string
  to: string
}

/** Where a path in the moved folder is today. Other paths stay as they are. */
export function follow(path: string, { from, to }: Move): string {
  const { relative, join, isAbsolute } = from.startsWith('/') ? nodePath.posix : nodePath.win32
  const inside = relative(from, path)
  const isInside = !isAbsolute(inside) && !/^\.\.([/\\]|$)/.test(inside)
  return isInside ? join(to, inside) : path
}

/**
 * Connects a moved repository with its worktrees again, including those that moved along. Can be repeated if it was
 * interrupted. `git worktree repair` would do the same, but it also takes over folders that belong to another
 * repository by now.
 */
export async function renewWorktreeLinks(machine: WorkspaceType, move: Move): Promise<void> {
  const path = machine.kind === 'local' ? nodePath : nodePath.posix
  const { ctx } = openFolder(machine, move.to)
  const { stdout } = await ctx.exec('git', ['rev-parse', '--git-common-dir'])
  const repository = path.resolve(move.to, stdout.trimEnd())
  const { fs } = openFolder(machine, repository)
  if (!(await fs.exists('worktrees'))) return
  const names = await fs.glob('*', { cwd: 'worktrees', dot: true })

  const renew = async (name: string) => {
    const record = path.join(repository, 'worktrees', name)
    const recordBefore = follow(record, { from: move.to, to: move.from })
    const link = `worktrees/${name}/gitdir`
    const linked = path.resolve(recordBefore, (await fs.read(link)).content.trim())
    const worktreeBefore = path.dirname(linked)
    const worktree = follow(worktreeBefore, move)
    const { fs: files } = openFolder(machine, worktree)
    if ((await files.stat('.git'))?.type === 'file') {
      const owner = (await files.read('.git')).content.replace(/^gitdir: /, '').trim()
      if (path.resolve(worktree, owner) !== record) {
        // The folder belongs to another repository by now.
        if (path.resolve(worktreeBefore, owner) !== recordBefore) return
        await files.write('.git', `gitdir: ${record}\n`)
      }
    } else if (await files.exists('.git')) return
    const file = path.join(worktree, '.git')
    if (linked !== file) await fs.write(link, `${file}\n`)
  }
  await Promise.all(
    names.map(name =>
      renew(name).catch((error: unknown) =>
        log.warn('Failed to connect a worktree with its moved repository', { name, error: errorMessage(error) }),
      ),
    ),
  )
}
