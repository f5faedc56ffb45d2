/**
 * Whether one of the patterns certainly covers the file. Patterns with other wildcards than a final "/**" are ignored.
 */
export function isGitIgnored(patterns: string[], file: string): boolean {
  return patterns
    .map(pattern => pattern.replace(/^\/+/, ''))
    .some(
      pattern =>
        pattern === file ||
        (pattern.endsWith('/') && file.startsWith(pattern)) ||
        (pattern.endsWith('/**') && file.startsWith(pattern.slice(0, -2))),
    )
}

/** Adds a line at the end for each file that is not ignored yet. */
export function withGitIgnoreEntries(text: string, files: string[]): string {
  const patterns = text
    .split('\n')
    .map(line => line.trim())
    .filter(line => line && !line.startsWith('#'))
  const missing = files.filter(file => !isGitIgnored(patterns, file))
  if (missing.length === 0) return text
  const lineBreak = text.includes('\r\n') ? '\r\n' : '\n'
  const kept = text.trim() ? [withoutEmptyLastLines(text)] : []
  return [...kept, ...missing, ''].join(lineBreak)
}

/** The file may be a stranger's, and a pattern such as `\n\s*$` takes minutes for one with very many empty lines. */
function withoutEmptyLastLines(text: string): string {
  const end = text.trimEnd().length
  const lineEnd = text.slice(end).search(/[\r\n]/)
  return lineEnd === -1 ? text : text.slice(0, end + lineEnd)
}
