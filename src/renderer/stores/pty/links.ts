/** Punctuation of the sentence that surrounds an address. */
const TRAILING_URL_CHARS_PATTERN = /[,.!?;:'"<>}\]]+$/

/** Extracts the address from the text of a link that a program has printed. */
export function normalizeExternalHttpUrl(value: string): string {
  const [word = ''] = value.trim().split(/\s/, 1)
  let url = word.replace(TRAILING_URL_CHARS_PATTERN, '')
  while (url.endsWith(')') && hasExtraClosingParen(url)) url = url.slice(0, -1)
  return url
}

function hasExtraClosingParen(text: string): boolean {
  return text.split(')').length > text.split('(').length
}
