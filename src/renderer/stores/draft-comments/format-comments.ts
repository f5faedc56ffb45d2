import type { DraftComment } from './draft-comments-store.ts'

/** The comments as an agent is told them: files in the order in which they come first, each from its top. */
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
