const words = (text: string) => text.split(/[\s_-]+/).filter(word => word !== '')

/**
 * Matches entries that have, for each typed word, a word beginning with it. The search engine's own syntax also works:
 * `title:login`.
 */
export function prefixQuery(text: string): string {
  return words(text)
    .map(word => `${word}*`)
    .join(' AND ')
}

/** The same query for text that the search engine cannot parse, such as `v1.2`, `#42` or `don't`. */
export function literalQuery(text: string): string {
  return words(text)
    .filter(word => /[\p{L}\p{N}]/u.test(word))
    .map(word => `"${word}"*`)
    .join(' AND ')
}
