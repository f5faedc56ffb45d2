import type { IExecutionContext } from '../exec/index.ts'
import { DEFAULT_MAX_RESULTS } from './search.ts'
import type { FileSearchResult, SearchMatch, SearchOptions } from './types.ts'

/** Searches all files below a folder of a host, ignored ones too. `toPath` converts the paths of the results. */
export async function searchRemoteFolder(
  context: IExecutionContext,
  root: string,
  query: string,
  options: SearchOptions,
  toPath: (full: string) => string,
): Promise<FileSearchResult> {
  const needle = options.pattern || query
  const { maxResults = 0 } = options
  const limit = Number.isInteger(maxResults) && maxResults > 0 ? maxResults : DEFAULT_MAX_RESULTS
  const pathPattern = new RegExp(options.filePattern ?? '')

  const lines = ['']
  await context.execStreaming('env', grepCommand(root, needle, options), chunk => {
    const [first = '', ...others] = chunk.split('\n')
    lines.push(lines.pop() + first, ...others)
    return lines.length <= limit
  })
  const matches = parseGrepLines(lines.slice(0, -1).slice(0, limit), root, needle, options)
    .map(match => ({ ...match, filePath: toPath(match.filePath) }))
    .filter(match => pathPattern.test(match.filePath))
  const filesSearched = new Set(matches.map(match => match.filePath)).size
  return { matches, total: matches.length, truncated: lines.length > limit, filesSearched }
}

/** Arguments for `env`, to print each line below `root` that contains `needle`, with its file's path and its number. */
function grepCommand(root: string, needle: string, options: SearchOptions): string[] {
  // In the C locale `grep` is fastest and reads any bytes as text, but it ignores the case of ASCII letters only.
  const command = [/^[ -~]*$/.test(needle) ? 'LC_ALL=C' : 'LC_ALL=C.UTF-8', 'grep', '-rnF']
  if (!options.caseSensitive) command.push('-i')
  for (const name of options.fileExtensions ?? []) command.push(`--include=*.${name.replace(/^\./, '')}`)
  return [...command, '-e', needle, root]
}

function parseGrepLines(lines: string[], root: string, needle: string, options: SearchOptions): SearchMatch[] {
  const fold = (text: string) => (options.caseSensitive ? text : text.toLowerCase())
  const records: string[] = []
  for (const line of lines) {
    // A file's name may contain a line break. Old versions of `grep` also report binary files here.
    if (line.startsWith(root) || records.length === 0) records.push(line)
    else records.push(`${records.pop()}\n${line}`)
  }
  return records.flatMap(record => {
    const [, filePath, line, text] = /^([^]+?):(\d+):(.*)/.exec(record) ?? []
    if (!filePath || text === undefined) return []
    const content = text.trim()
    const column = Math.max(fold(text).indexOf(fold(needle)), 0) + 1
    return [{ filePath, line: Number(line), column, content, preview: content }]
  })
}
