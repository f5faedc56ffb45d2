/** Punctuation of the sentence around an address. */
const TRAILING_URL_CHARS_PATTERN = /[,.!?;:'"<>}\]]+$/

/** The address in the text of a link that a program has declared, without what surrounds it. */
export function normalizeExternalHttpUrl(value: string): string {
  const [word = ''] = value.trim().split(/\s/, 1)
  let url = word.replace(TRAILING_URL_CHARS_PATTERN, '')
  while (url.endsWith(')') && hasExtraClosingParen(url)) url = url.slice(0, -1)
  return url
}

function hasExtraClosingParen(text: string): boolean {
  return text.split(')').length > text.split('(').length
}
