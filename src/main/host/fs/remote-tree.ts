import type { IExecutionContext } from '../exec/index.ts'
import type { FileEntry } from './types.ts'

export interface RecursiveListResult {
  items: { path: string; type: FileEntry['type'] }[]
  truncated: boolean
}

const IGNORED_NAMES = (
  '.git node_modules dist build .next out .turbo coverage .nyc_output .cache tmp temp __pycache__ .pytest_cache ' +
  'venv .venv target .terraform .serverless vendor bower_components worktrees .worktrees .DS_Store'
).split(' ')

/** All that lies below a folder of a host, but for what tools produce. */
export async function listRemoteTree(
  context: IExecutionContext,
  root: string,
  { includeDirs = true, maxEntries = 5000 } = {},
): Promise<RecursiveListResult> {
  const ignored = IGNORED_NAMES.flatMap(name => ['-o', '-name', name]).slice(1)
  const folders = includeDirs ? ['-type', 'd', '-exec', 'printf', '%s/\\0', '{}', ';', '-o'] : ['-type', 'f']
  const items: RecursiveListResult['items'] = []
  let rest = ''
  // Relative to the folder; a "/" at the end tells a folder.
  const script = ['-c', 'cd "$1" && shift && exec find . "$@"', 'sh', root]
  const args = ['(', ...ignored, ')', '-prune', '-o', ...folders, '-print0']
  await context.execStreaming('sh', [...script, ...args], chunk => {
    const paths = (rest + chunk).split('\0')
    rest = paths.pop() ?? ''
    for (const path of paths) {
      if (!path.endsWith('/')) items.push({ path: path.slice(2), type: 'file' })
      else if (path !== './') items.push({ path: path.slice(2, -1), type: 'dir' })
    }
    return items.length <= maxEntries
  })
  return { items: items.slice(0, maxEntries), truncated: items.length > maxEntries }
}
