import type { SearchMatch, SearchOptions } from './types.ts'

/** For `env`, to print each line below `root` that holds `needle`, with its file's path and its number. */
export function grepCommand(root: string, needle: string, options: SearchOptions): string[] {
  // Without a language, `grep` is quickest and takes any bytes for text, but knows the case of ASCII letters only.
  const command = [/^[ -~]*$/.test(needle) ? 'LC_ALL=C' : 'LC_ALL=C.UTF-8', 'grep', '-rnF']
  if (!options.caseSensitive) command.push('-i')
  for (const name of options.fileExtensions ?? []) command.push(`--include=*.${name.replace(/^\./, '')}`)
  return [...command, '-e', needle, root]
}

export function parseGrepLines(lines: string[], root: string, needle: string, options: SearchOptions): SearchMatch[] {
  const fold = (text: string) => (options.caseSensitive ? text : text.toLowerCase())
  const records: string[] = []
  for (const line of lines) {
    // The name of a file may hold a line break. Old versions also tell here of binary files.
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
