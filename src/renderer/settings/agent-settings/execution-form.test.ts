import { expect, test } from 'vitest'

import { providerConfigDefaults } from '#shared/agent-catalog/index.ts'

import { previewCommand, toConfig, toForm } from './execution-form.ts'

const goose = providerConfigDefaults.goose!
const claude = providerConfigDefaults.claude!

test('only what differs from the defaults needs to be stored', () => {
  expect(toConfig(toForm(goose), goose)).toBeUndefined()
  expect(toConfig({ ...toForm(claude), variables: [{ key: ' ', value: 'x' }] }, claude)).toBeUndefined()
  // The arguments of an agent that has some by default stay cleared.
  const cleared = toConfig({ ...toForm(goose), defaultArgs: ' ' }, goose)
  expect(cleared).toMatchObject({ cli: 'goose', defaultArgs: [] })
  expect(toForm({ ...goose, ...cleared }).defaultArgs).toBe('')
  expect(toConfig({ ...toForm(claude), extraArgs: '  ' }, claude)).toMatchObject({ extraArgs: undefined })
  expect(toConfig({ ...toForm(claude), defaultArgs: ' a   b ' }, claude)).toMatchObject({ defaultArgs: ['a', 'b'] })
})

test('variables keep their values as typed, and need a valid name', () => {
  const variables = [
    { key: ' TOKEN ', value: ' a b ' },
    { key: 'EMPTY', value: '' },
    { key: '1ABC', value: 'x' },
    { key: 'MY-VAR', value: 'x' },
    { key: 'EMPTY', value: 'later' },
  ]
  expect(toConfig({ ...toForm(claude), variables }, claude)?.env).toEqual({ TOKEN: ' a b ', EMPTY: 'later' })
})

test('the preview has every part of the command', () => {
  expect(previewCommand(toForm(goose))).toBe('goose --resume run -s -t {prompt}')
  expect(previewCommand(toForm({}))).toBe('{prompt}')
})
