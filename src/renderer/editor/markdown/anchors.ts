/** What a link such as "#getting-started" means in a document: a place of that name, or the heading that reads so. */
export function findAnchor(page: Element, link: string): Element | undefined {
  const wanted = ownName(decode(link.slice(1)))
  const place = [...page.querySelectorAll('[id]')].find(({ id }) => ownName(id) === wanted)
  if (place) return place
  const seen = new Map<string, number>()
  return [...page.querySelectorAll('h1, h2, h3, h4, h5, h6')].find(heading => {
    const slug = slugOf(heading.textContent)
    const count = seen.get(slug) ?? 0
    seen.set(slug, count + 1)
    // The second one that reads so has a number behind it.
    return (count > 0 ? `${slug}-${count}` : slug) === wanted.toLowerCase()
  })
}

/** The names of a document are set apart from those of the window; those of footnotes twice. */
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
