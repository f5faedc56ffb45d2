import { beforeEach, expect, test } from 'vitest'

import { providerConfigDefaults } from '#shared/agent-catalog/index.ts'

import { expectLogged } from '../../../../tests/support/logs.ts'
import { all, db, run } from '../db/index.ts'
import { freshDatabase } from '../db/testing.ts'
import { providerOverrideSettings as agents } from './services.ts'

beforeEach(freshDatabase)
beforeEach(() => agents.resetAll())

const rows = () => all(db.selectFrom('app_settings').select(['key', 'value']))
const claude = providerConfigDefaults.claude ?? {}

test('an agent starts with its own options and the changes laid over them', () => {
  expect(agents.getAll()).toEqual(providerConfigDefaults)
  agents.updateItem('claude', { ...claude, cli: 'claude --verbose', env: { '1 x': 'y' } })
  expect(rows()).toEqual([{ key: 'providerConfigs', value: '{"claude":{"cli":"claude --verbose","env":{"1 x":"y"}}}' }])
  const value = { ...claude, cli: 'claude --verbose', env: { '1 x': 'y' } }
  expect(agents.getItem('claude')).toEqual(value)
  expect(agents.getItemWithMeta('claude')).toEqual({
    value,
    defaults: claude,
    overrides: { cli: 'claude --verbose', env: { '1 x': 'y' } },
  })

  agents.updateItem('codex', { extraArgs: '-v' })
  agents.updateItem('claude', claude)
  expect(rows()).toEqual([{ key: 'providerConfigs', value: '{"codex":{"extraArgs":"-v"}}' }])
  agents.resetItem('codex')
  expect(rows()).toEqual([])
  expect(agents.getItem('codex')).toEqual(providerConfigDefaults.codex)
})

test('invalid input is refused, and an unreadable row counts as no change', () => {
  expect(() => agents.updateItem('claude', { env: { A: 1 } } as never)).toThrow(/"claude" is not valid[^]*env\.A/)
  expect(rows()).toEqual([])
  expect(agents.getItemWithMeta('nobody')).toBeNull()
  const store = (value: string) => {
    agents.resetAll()
    run(db.insertInto('app_settings').values({ key: 'providerConfigs', value }))
  }
  store('no')
  expect(agents.getItem('claude')).toEqual(claude)
  expectLogged(/The stored configuration of "claude" is not valid[^]*cli/, /"codex" is not valid/)
  store('{"claude":{"cli":5,"extraArgs":"-v"},"codex":5}')
  expect(agents.getItem('claude')).toEqual({ ...claude, extraArgs: '-v' })
  expect(agents.getItem('codex')).toEqual(providerConfigDefaults.codex)
})
