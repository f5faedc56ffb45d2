import { expect, test } from 'vitest'

import { isTooComplex } from './shapes.ts'

const svg = (content: string) =>
  `<svg xmlns="http://www.w3.org/2000/svg" xmlns:x="http://www.w3.org/1999/xlink">${content}</svg>`
const encoded = (text: string) => `data:image/svg+xml;base64,${btoa(text)}`
const inTwoBytes = (text: string) => encoded(`\xFF\xFE${text.replaceAll(/./gs, '$&\0')}`)

/** Each group repeats the one before ten times. */
function bomb(levels: number, attribute = 'href', before = ''): string {
  const groups = Array.from({ length: levels }, (_, level) => {
    const repeated = `<use ${attribute}="${before}#g${level}"/>`.repeat(10)
    return `<g id="g${level + 1}">${repeated}</g>`
  })
  return svg(`<path id="g0"/>${groups.join('')}`)
}

test('a drawing is refused when its repeated parts unfold to too many shapes', () => {
  const large = svg('<path/>'.repeat(2000))
  for (const text of [bomb(3), large, svg('<g id="a"><use href="#a"/></g>'), '<svg', svg('<use href="#none"/>')]) {
    expect(isTooComplex(encoded(text))).toBe(false)
  }
  for (const text of [
    bomb(9),
    bomb(9, 'x:href'),
    bomb(9, 'href', ' &#10;'),
    svg(`<image href="${encoded(bomb(9))}"/>`),
  ]) {
    expect(isTooComplex(encoded(text))).toBe(true)
  }
  expect(isTooComplex(inTwoBytes(bomb(9)))).toBe(true)
  expect(isTooComplex(`data:image/svg+xml,${encodeURIComponent(bomb(9))}`)).toBe(true)
  expect(isTooComplex('data:image/png;base64,AAAA')).toBe(false)
})
