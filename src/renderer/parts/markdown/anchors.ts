/** Finds the target of a link such as "#getting-started": an element with that name, or the heading with that text. */
export function findAnchor(page: Element, link: string): Element | undefined {
  const wanted = ownName(decode(link.slice(1)))
  const place = [...page.querySelectorAll('[id]')].find(({ id }) => ownName(id) === wanted)
  if (place) return place
  const seen = new Map<string, number>()
  return [...page.querySelectorAll('h1, h2, h3, h4, h5, h6')].find(heading => {
    const slug = slugOf(heading.textContent)
    const count = seen.get(slug) ?? 0
    seen.set(slug, count + 1)
    // Repeated headings have a number at the end.
    return (count > 0 ? `${slug}-${count}` : slug) === wanted.toLowerCase()
  })
}

/**
 * The sanitizer adds a prefix to the names in a document, so that they can't clash with those of the window. Footnotes
 * get it twice.
 */
const ownName = (name: string) => name.replace(/^(user-content-)+/, '')

const slugOf = (text: string) =>
  text
    .trim()
    .toLowerCase()
    .replaceAll(/[^\p{L}\p{M}\p{N}_\- ]/gu, '')
    .replaceAll(' ', '-')

function decode(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}
