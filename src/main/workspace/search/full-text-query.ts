/** Chinese and Japanese are written without blanks between words, so each of their characters counts as a word. */
const UNSPACED = /[\p{scx=Han}\p{scx=Hira}\p{scx=Kana}]/gu
const isUnspaced = (text: string) => text.search(UNSPACED) !== -1
const separate = (text: string) => text.replace(UNSPACED, ' $& ')

/** The words that an entry with this text needs in addition to the text itself. */
export function hiddenWords(text: string): string {
  return isUnspaced(text) ? ` ${separate(text)}` : ''
}

const words = (text: string) => text.split(/[\s_-]+/).filter(word => word !== '')

const phrase = (word: string) => `"${separate(word)}"*`

/**
 * Matches entries that have, for each typed word, a word beginning with it. The search engine's own syntax also works:
 * `title:login`.
 */
export function prefixQuery(text: string): string {
  return words(text)
    .map(word => (isUnspaced(word) ? phrase(word) : `${word}*`))
    .join(' AND ')
}

/** The same query for text that the search engine cannot parse, such as `v1.2`, `#42` or `don't`. */
export function literalQuery(text: string): string {
  return words(text)
    .filter(word => /[\p{L}\p{N}]/u.test(word))
    .map(phrase)
    .join(' AND ')
}
