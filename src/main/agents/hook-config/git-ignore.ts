/** Whether one of the patterns covers the file for certain. Patterns with other wildcards are not taken into account. */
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

/** Adds the files that are not covered yet, as lines of their own at the end. */
export function withGitIgnoreEntries(text: string, files: string[]): string {
  const patterns = text
    .split('\n')
    .map(line => line.trim())
    .filter(line => line && !line.startsWith('#'))
  const missing = files.filter(file => !isGitIgnored(patterns, file))
  if (missing.length === 0) return text
  const lineBreak = text.includes('\r\n') ? '\r\n' : '\n'
  const kept = text.trim() ? [text.replace(/[\r\n]\s*$/, '')] : []
  return [...kept, ...missing, ''].join(lineBreak)
}
