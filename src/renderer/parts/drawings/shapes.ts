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
    return new TextDecoder().decode(Uint8Array.from(atob(content), byte => byte.charCodeAt(0)))
  } catch {
    // The browser can't read it either.
    return undefined
  }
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
    const address = element.getAttribute('href') ?? element.getAttribute('xlink:href') ?? ''
    let sum = 1
    if (element.localName === 'use') {
      const repeated = byId.get(decodeURIComponent(address.slice(1)))
      if (repeated) sum += count(repeated)
    } else if (address.startsWith('data:')) {
      const drawing = readDrawing(address)
      if (drawing !== undefined) sum += countShapes(drawing)
    }
    for (const child of element.children) sum += count(child)
    counts.set(element, sum)
    return sum
  }
  return count(root)
}
