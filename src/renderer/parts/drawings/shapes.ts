/** The browser draws this many in a few seconds. */
const MAX_SHAPES = 100_000

/**
 * Whether the image is an SVG drawing with too many shapes. Its `<use>` elements can repeat others that repeat others,
 * so a text of 1 KB can have billions of shapes. The browser would draw them all, and the window could do nothing else.
 */
export function isTooComplex(dataUrl: string): boolean {
  const text = readDrawing(dataUrl)
  if (text === undefined) return false
  try {
    return countShapes(text) > MAX_SHAPES
  } catch {
    // Its elements are nested too deep.
    return true
  }
}

/** Returns undefined for all other images. */
function readDrawing(url: string): string | undefined {
  const [, parameters, content] = /^data:image\/svg\+xml([^,]*),(.*)$/is.exec(url) ?? []
  if (parameters === undefined || content === undefined) return undefined
  try {
    if (!/;\s*base64\s*$/i.test(parameters)) return decodeURIComponent(content)
    const bytes = Uint8Array.from(atob(content), byte => byte.charCodeAt(0))
    return new TextDecoder(findEncoding(bytes)).decode(bytes)
  } catch {
    // The browser can't read it either.
    return undefined
  }
}

/** Browsers also read drawings in UTF-16. Those begin with a mark, or with a "<" that has a second byte. */
function findEncoding([first, second]: Uint8Array): string {
  if (first === 0xfe || first === 0) return 'utf-16be'
  return first === 0xff || second === 0 ? 'utf-16le' : 'utf-8'
}

/** What an element repeats or shows. Any prefix can stand for that of `xlink:href`. */
function readAddresses(element: Element): string[] {
  const addresses = [...element.attributes].filter(({ name }) => /(^|:)href$/.test(name))
  // Browsers ignore these blanks.
  return addresses.map(({ value }) => value.replaceAll(/[\t\n\r]/g, '').trim())
}

function countShapes(text: string): number {
  const root = new DOMParser().parseFromString(text, 'image/svg+xml').documentElement
  const byId = new Map([...root.querySelectorAll('[id]')].toReversed().map(element => [element.id, element]))
  const counts = new Map<Element, number>()
  const count = (element: Element): number => {
    const known = counts.get(element)
    if (known !== undefined) return known
    // The browser draws nothing for an element that repeats itself.
    counts.set(element, 0)
    const countAt = (address: string): number => {
      if (element.localName === 'use') {
        const repeated = byId.get(decodeURIComponent(address.slice(1)))
        return repeated ? count(repeated) : 0
      }
      const drawing = readDrawing(address)
      return drawing === undefined ? 0 : countShapes(drawing)
    }
    let sum = 1 + Math.max(0, ...readAddresses(element).map(countAt))
    for (const child of element.children) sum += count(child)
    counts.set(element, sum)
    return sum
  }
  return count(root)
}
