import type { DraftComment } from './draft-comment.ts'

/** Formats the comments for an agent: grouped by file in the order of the first comment, and sorted by line. */
export function formatCommentsForAgent(comments: readonly DraftComment[]): string {
  if (comments.length === 0) return ''
  const blocks = [...new Set(comments.map(({ filePath }) => filePath))].flatMap(path => [
    `  <file path="${path}">`,
    ...comments
      .filter(({ filePath }) => filePath === path)
      .toSorted((a, b) => a.lineNumber - b.lineNumber)
      .map(({ lineNumber, content }) => `    <comment line="${lineNumber}">${content}</comment>`),
    '  </file>',
  ])
  return ['<user_comments>', ...blocks, '</user_comments>'].join('\n')
}
