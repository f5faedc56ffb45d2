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

/** Lists everything below a folder of a host, without the output of tools. */
export async function listRemoteTree(
  context: IExecutionContext,
  root: string,
  { includeDirs = true, maxEntries = 5000 } = {},
): Promise<RecursiveListResult> {
  const ignored = IGNORED_NAMES.flatMap(name => ['-o', '-name', name]).slice(1)
  // Folders are printed twice in a row, which tells them from files.
  const folders = includeDirs ? ['-type', 'd', '-print0', '-print0', '-o'] : ['-type', 'f']
  const items: RecursiveListResult['items'] = []
  let rest = ''
  // Prints "." for the folder itself and "./" before all in it.
  const script = ['-c', 'cd "$1" && shift && exec find . "$@"', 'sh', root]
  const args = ['(', ...ignored, ')', '-prune', '-o', ...folders, '-print0']
  await context.execStreaming('sh', [...script, ...args], chunk => {
    const paths = (rest + chunk).split('\0')
    rest = paths.pop() ?? ''
    for (const path of paths.map(printed => printed.slice(2))) {
      const last = items.at(-1)
      if (last?.path === path) last.type = 'dir'
      else if (path) items.push({ path, type: 'file' })
    }
    return items.length <= maxEntries
  })
  return { items: items.slice(0, maxEntries), truncated: items.length > maxEntries }
}
