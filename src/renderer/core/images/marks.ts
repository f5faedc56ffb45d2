/** Marks for makers whose logo is in no free icon set: a letter in a frame, in the maker's colour. */
const LETTERS = {
  A: 'M8.5 16.5 12 7.5l3.5 9M9.7 13.5h4.6',
  C: 'M15.3 9.3a4.2 4.5 0 1 0 0 5.4',
  D: 'M9 7.5h2.3a4.5 4.5 0 0 1 0 9H9z',
  F: 'M15 7.5H9.5v9m0-4.4h4.4',
  G: 'M15.2 9.1a4.2 4.5 0 1 0 .4 4V12h-2.9',
  H: 'M8.8 7.5v9m6.4-9v9M8.8 12h6.4',
  J: 'M14.6 7.5v6.2a2.9 2.9 0 0 1-5.8 0',
  K: 'M9.3 7.5v9m5.7-9-5.7 5.4m2-1.9 4 5.5',
  L: 'M9.6 7.5v9H15',
  O: 'M12 7.5a4.2 4.5 0 1 0 0 9 4.2 4.5 0 0 0 0-9z',
  P: 'M9.3 16.5v-9h3.1a2.7 2.7 0 0 1 0 5.4H9.3',
  R: 'M9.3 16.5v-9h3.1a2.6 2.6 0 0 1 0 5.2H9.3m2.9 0 3 3.8',
  V: 'M8.5 7.5l3.5 9 3.5-9',
  7: 'M8.8 7.5h6.4l-4.2 9',
  π: 'M7.8 8.5h8.4M10 8.5v8m4-8v6.3a1.7 1.7 0 0 0 1.9 1.7',
} as const

export type Letter = keyof typeof LETTERS

const FRAME = '<rect x="3" y="3" width="18" height="18" rx="4.5"/>'

/**
 * An outlined drawing. `fill` is set as a style, because screens that draw a logo in the text colour overwrite the
 * attribute.
 */
function outline(colour: string, content: string): string {
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 24 24" style="fill:none" stroke="${colour}" stroke-width="2" stroke-linecap="round" stroke-linejoin="round">${content}</svg>`
}

export const letter = (colour: string, name: Letter) => outline(colour, `${FRAME}<path d="${LETTERS[name]}"/>`)

export const drawing = (colour: string, path: string) => outline(colour, `<path d="${path}"/>`)

/** A file from `logos`, which have no colour. */
export const logo = (colour: string, icon: string) => icon.replace('<svg ', `<svg fill="${colour}" `)
