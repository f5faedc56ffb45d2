import { escapeGitPattern } from '../../agents/config-files/index.ts'
import { SSH_PROJECT_STATE_DIR_NAME } from '../project-config/index.ts'
import type { Tools } from './file-lookup.ts'

/**
 * Makes git ignore worktrees that are inside the repository. Otherwise they would be listed as new files, and be staged
 * with them.
 */
export async function ignorePool({ git, files, host }: Tools, repoPath: string, poolFolders: string[]): Promise<void> {
  const { paths, realPath } = files
  const [repository = '', ...pools] = await Promise.all([repoPath, ...poolFolders].map(realPath))
  const inside = pools
    .map(pool => paths.relative(repository, pool).replaceAll(paths.sep, '/'))
    .filter(path => path !== '' && !path.startsWith('..') && !paths.isAbsolute(path))
  if (inside.length === 0) return

  const { stdout } = await git(['rev-parse', '--git-path', 'info/exclude'])
  const exclude = paths.resolve(repoPath, stdout.trimEnd())
  const patterns = inside.map(path => {
    const isProjectState = path.startsWith(`${SSH_PROJECT_STATE_DIR_NAME}/`)
    return `/${isProjectState ? SSH_PROJECT_STATE_DIR_NAME : escapeGitPattern(path)}/`
  })
  await host.addLinesAbsolute(exclude, [...new Set(patterns)])
}
