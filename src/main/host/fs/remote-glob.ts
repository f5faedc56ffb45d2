import { posix } from 'node:path'

import type { IExecutionContext } from '../exec/index.ts'
import { quoteShellArg } from '../ssh/index.ts'

/**
 * Finds what matches in a folder of the context's host. A pattern without wildcards comes back as it is, whether there
 * is such a file or not. Fails when the folder can't be looked at.
 */
export async function globRemoteFolder(
  ctx: Pick<IExecutionContext, 'exec'>,
  folder: string,
  pattern: string,
  { dot = false } = {},
): Promise<string[]> {
  if (!/[*?[]/.test(pattern)) return [pattern]
  const { stdout } = await ctx.exec('sh', ['-c', globScript(posix.normalize(pattern), dot), 'sh', folder])
  // `.*` also finds the folder itself and the one above.
  return stdout.split('\0').filter(path => path && !path.split('/').some(name => name === '.' || name === '..'))
}

/** For `sh`, to print what the pattern matches in the folder named by its first argument, each with a NUL behind it. */
function globScript(pattern: string, dot: boolean): string {
  const patterns = (dot ? withDotNames(pattern) : [pattern]).map(quoteAllButWildcards).join(' ')
  // A pattern without a match stands for itself.
  return `cd "$1" && for f in ${patterns}; do if [ -e "$f" ] || [ -L "$f" ]; then printf '%s\\0' "$f"; fi; done`
}

/** In a shell no wildcard matches a leading ".", so names that begin with one need patterns of their own. */
function withDotNames(pattern: string): string[] {
  let patterns: string[] = []
  for (const name of pattern.split('/')) {
    const names = [name]
    if (name.startsWith('*')) names.push(`.${name}`)
    if (name.startsWith('?')) names.push(`.${name.slice(1)}`)
    patterns = patterns.length === 0 ? names : patterns.flatMap(start => names.map(end => `${start}/${end}`))
  }
  return patterns
}

/** What stays bare means nothing to a shell but a wildcard or itself. */
function quoteAllButWildcards(pattern: string): string {
  return pattern.replaceAll(/[^\w./*?[\]!^-]+/g, quoteShellArg)
}
