import { posix } from 'node:path'

import type { IExecutionContext } from '../exec/index.ts'
import { quoteShellArg } from '../ssh/index.ts'

/** The pattern may be a stranger's, and the shell compares some for years. */
const MATCH_LIMIT_MS = 30_000

/**
 * Returns the paths that match in a folder of the context's host. A pattern without wildcards is returned as it is,
 * even if there is no such file. Throws when the folder can't be read.
 */
export async function globRemoteFolder(
  ctx: Pick<IExecutionContext, 'exec'>,
  folder: string,
  pattern: string,
  { dot = false } = {},
): Promise<string[]> {
  if (!/[*?[]/.test(pattern)) return [pattern]
  const script = globScript(posix.normalize(pattern), dot)
  const { stdout } = await ctx.exec('sh', ['-c', script, 'sh', folder], { timeout: MATCH_LIMIT_MS })
  // `.*` also finds the folder itself and the one above.
  return stdout.split('\0').filter(path => path && !path.split('/').some(name => name === '.' || name === '..'))
}

/** A script for `sh` that prints all matches in the folder of its first argument, each followed by a NUL character. */
function globScript(pattern: string, dot: boolean): string {
  const patterns = (dot ? withDotNames(pattern) : [pattern]).map(quoteAllButWildcards).join(' ')
  // The shell leaves a pattern without a match as it is.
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

/** The characters that stay unquoted are wildcards or have no special meaning in a shell. */
function quoteAllButWildcards(pattern: string): string {
  return pattern.replaceAll(/[^\w./*?[\]!^-]+/g, quoteShellArg)
}
