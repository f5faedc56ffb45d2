import { PICTURES } from './pictures.ts'

const has = (name: string) => Object.hasOwn(PICTURES, name)

/** The picture as SVG text, for callers that draw it in the colour of the text. */
export function getIconMarkup(name: string): string | undefined {
  return has(name) ? PICTURES[name] : undefined
}

/**
 * Returns an address for an `img` element. Names are matched exactly: "Github.svg" and "github.png" are two pictures.
 */
export function getIconUrl(name: string): string | undefined {
  const markup = getIconMarkup(name)
  return markup === undefined ? undefined : `data:image/svg+xml,${encodeURIComponent(markup)}`
}
