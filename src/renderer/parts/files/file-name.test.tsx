import { render, screen } from '@testing-library/react'
import { expect, test } from 'vitest'

import { FileName, TooLargeNotice } from './index.ts'

/** The pieces that a narrow row draws. Only the first one is cut off. */
const piecesOf = (name: string) => {
  const { container } = render(<FileName name={name} />)
  return [...container.querySelectorAll('.truncate, .shrink-0')].map(({ textContent }) => textContent)
}

test.each([
  ['a-component-with-a-long-name-one.tsx', ['a-component-with-a-long-', 'name-one.tsx']],
  ['minutes of the last meeting', ['minutes\u00A0of\u00A0the\u00A0last', '\u00A0meeting']],
  ['drafts.test.ts', ['drafts.test.ts']],
  ['\u202Egpj.a-very-long-name.exe', ['[U+202E]gpj.a-very-l', 'ong-name.exe']],
  ['تقرير-الاجتماع-السنوي-الطويل.md', ['تقرير-الاجتماع-السنوي-الطويل.md']],
])('the end of "%s" stays in sight', (name, pieces) => {
  expect(piecesOf(name)).toEqual(pieces)
  expect(screen.getByText(name.replace('\u202E', '[U+202E]'))).toBeTruthy()
})

test('a notice in the place of a file shows what it is really called', () => {
  render(<TooLargeNotice path={'lib/\u202Etxt.exe'} />)
  expect(screen.getByText('[U+202E]txt.exe')).toBeTruthy()
})
