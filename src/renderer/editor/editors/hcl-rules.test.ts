import { language } from 'monaco-editor/languages/definitions/hcl/hcl'
import { expect, test } from 'vitest'

import { mendHclRules } from './hcl-rules.ts'

const expressions = () =>
  language.tokenizer.root.flatMap(rule =>
    Array.isArray(rule) && rule[0] instanceof RegExp
      ? [new RegExp(`^(?:${rule[0].source.replace('@terraformMainBlocks', '(resource|data)')})`)]
      : [],
  )

test('blocks are recognised as before, and long lines quickly', () => {
  const lines = [
    'a {',
    'a  b {',
    'a "b" "c" {',
    'a b-c "d"{',
    'a b={',
    'resource "x"  "y" {',
    'data{',
    'a "b',
    'a = 1',
    'a b c d {',
  ]
  const matches = () => lines.map(line => expressions().map(expression => expression.exec(line)?.[0]))
  const before = matches()
  mendHclRules()
  expect(matches()).toEqual(before)
  for (const word of ['x', 'data']) {
    for (const line of [`${word}${' '.repeat(50_000)}`, `${word} ${'y'.repeat(50_000)}`]) {
      expect(expressions().map(expression => expression.test(line))).toEqual([false, false, false])
    }
  }
})
