const words = (text: string) => text.split(/[\s_-]+/).filter(word => word !== '')

/** Finds what has a word beginning with each typed word. The engine's own syntax works in it: `title:login`. */
export function prefixQuery(text: string): string {
  return words(text)
    .map(word => `${word}*`)
    .join(' AND ')
}

/** The same for text that the engine cannot parse, such as `v1.2`, `#42` or `don't`. */
export function literalQuery(text: string): string {
  return words(text)
    .filter(word => /[\p{L}\p{N}]/u.test(word))
    .map(word => `"${word}"*`)
    .join(' AND ')
}
